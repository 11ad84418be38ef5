import { createHash, verify } from 'node:crypto';
import { deployment } from '../model/deployment';
import type { DownloadProgress } from '../shell/records';

/** What the update feed says about the newest version. */
export interface UpdateRecord {
  version: string;
  /** Address of the program's files as a zip archive, relative to that of the feed. */
  file: string;
  /** In bytes. */
  size: number;
  /** SHA-512 of the archive in Base64. */
  sha512: string;
  /** Ed25519 signature in Base64 over version, size and SHA-512, one on each line. */
  signature: string;
}

const PROGRESS_INTERVAL = 200;

/** Reads the feed. Fails for a version without a valid signature. */
export const readUpdateFeed = async (): Promise<UpdateRecord> => {
  const { updateFeedUrl, updatePublicKey } = deployment().shell;
  const reply = await fetch(updateFeedUrl);
  if (!reply.ok) throw new Error(`The update feed answered with status ${reply.status}.`);

  const update = (await reply.json()) as UpdateRecord;
  const signed = [update.version, update.size, update.sha512].join('\n');
  if (!verify(null, Buffer.from(signed), updatePublicKey, Buffer.from(update.signature, 'base64')))
    throw new Error('The signature of the update is not valid.');
  return update;
};

export const isNewer = (version: string, than: string): boolean =>
  version.localeCompare(than, 'en', { numeric: true }) > 0;

/** Loads the archive and answers its bytes once size and checksum are those that were signed. */
export const downloadUpdate = async (
  update: UpdateRecord,
  onProgress: (progress: DownloadProgress) => void,
): Promise<Uint8Array> => {
  const reply = await fetch(new URL(update.file, deployment().shell.updateFeedUrl));
  if (!reply.ok || !reply.body) throw new Error(`The update answered with status ${reply.status}.`);

  const start = performance.now();
  let reported = start;
  let transferred = 0;
  const chunks: Uint8Array[] = [];
  for await (const chunk of reply.body) {
    chunks.push(chunk);
    transferred += chunk.length;
    if (transferred > update.size) break;
    const time = performance.now();
    if (time - reported < PROGRESS_INTERVAL && transferred < update.size) continue;
    reported = time;
    onProgress({
      percent: (transferred / update.size) * 100,
      transferred,
      total: update.size,
      bytesPerSecond: Math.round((transferred / (time - start)) * 1000),
    });
  }

  if (transferred !== update.size) throw new Error('The update does not have the size it should have.');
  const archive = Buffer.concat(chunks);
  if (createHash('sha512').update(archive).digest('base64') !== update.sha512)
    throw new Error('The checksum of the update is not the one it should have.');
  return archive;
};
