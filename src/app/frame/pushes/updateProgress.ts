import type { DownloadProgress } from '../../../shell';

/** Sizes in megabytes. */
export interface UpdateProgressView {
  percent: number;
  downloadSize: number;
  downloadTotal: number;
  /** Per second. */
  downloadSpeed: number;
  timeRemaining: string;
}

const rounded = (value: number): number => Math.round(value * 100) / 100;
const megabytes = (bytes: number): number => rounded(bytes / 1024 / 1024);

const formatRemaining = (seconds: number): string => {
  const minutes = Math.floor(seconds / 60);
  return `${minutes >= 1 ? `${minutes}m ` : ''}${Math.floor(seconds % 60)}s`;
};

export const viewProgress = ({
  percent,
  transferred,
  total,
  bytesPerSecond,
}: DownloadProgress): UpdateProgressView => ({
  percent: rounded(percent),
  downloadSize: megabytes(transferred),
  downloadTotal: megabytes(total),
  downloadSpeed: megabytes(bytesPerSecond),
  timeRemaining: formatRemaining(bytesPerSecond > 0 ? (total - transferred) / bytesPerSecond : 0),
});
