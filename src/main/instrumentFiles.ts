import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { deployment } from '../model/deployment';

/*
 * Keeps the last good instrument files in the home folder, because page storage ends with the run. The page has packed
 * them. The first line of each file is the address that it came from: in another file store, contracts have other ids.
 */

/** Where the file of this address is kept. Pages never name a path, so they can reach no other file. */
const pathOf = (address: string): string => {
  const folder = `${deployment().model.instrumentFolder}/`;
  const [, name] = /^(\w+)\.json$/.exec(address.startsWith(folder) ? address.slice(folder.length) : '') ?? [];
  if (!name) throw new Error('This is no instrument file.');
  return join(homedir(), '.pavona', 'instruments', name);
};

export const keepInstrumentFile = async (address: string, content: string): Promise<void> => {
  const path = pathOf(address);
  const unfinished = `${path}.${process.pid}`;
  await mkdir(join(path, '..'), { recursive: true, mode: 0o700 });
  await writeFile(unfinished, `${address}\n${content}`);
  await rename(unfinished, path);
};

/** The kept file's content; null when there is none. */
export const keptInstrumentFile = async (address: string): Promise<string | null> => {
  const text = await readFile(pathOf(address), 'utf8').catch((failure: NodeJS.ErrnoException) => {
    if (failure.code === 'ENOENT') return '';
    throw failure;
  });
  return text.startsWith(`${address}\n`) ? text.slice(address.length + 1) : null;
};
