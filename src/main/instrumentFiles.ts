import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { deployment } from '../model/deployment';

/*
 * The last good instrument files, packed by the page, in the home folder, since page storage ends with the run. The
 * first line of each is the address that it came from: another file store's contracts have other ids.
 */

/** Pages name addresses, never paths. */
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

/** Null when none is kept. */
export const keptInstrumentFile = async (address: string): Promise<string | null> => {
  const text = await readFile(pathOf(address), 'utf8').catch((failure: NodeJS.ErrnoException) => {
    if (failure.code === 'ENOENT') return '';
    throw failure;
  });
  return text.startsWith(`${address}\n`) ? text.slice(address.length + 1) : null;
};
