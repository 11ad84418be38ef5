import type { ErrorNotification } from '../../model';

export type NoticeKind = 'error' | 'warning' | 'success' | 'info';

export const kindOf = ({ variant }: ErrorNotification): NoticeKind =>
  variant === 'error' || variant === 'warning' || variant === 'success' ? variant : 'info';

/** The search also reads the stored date and time. Spaces around the searched text count. */
export const filterNotices = (
  notices: readonly ErrorNotification[],
  kind: NoticeKind | 'all',
  search = '',
): readonly ErrorNotification[] => {
  const ofKind = kind === 'all' ? notices : notices.filter((notice) => kindOf(notice) === kind);
  if (!search.trim()) return ofKind;
  const wanted = search.toLowerCase();
  return ofKind.filter(({ message, date, time, brokerId }) =>
    [message, date, time, brokerId].some((text) => text?.toLowerCase().includes(wanted)),
  );
};
