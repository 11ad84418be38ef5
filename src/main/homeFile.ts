import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';

/** The path of a file that has to outlive the run: page storage ends with it. */
export const homeFile = (name: string): string => join(homedir(), '.pavona', name);

/** The file's content; null when there is no file. Throws for a file that is no JSON. */
export const readFile = (path: string): unknown =>
  existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : null;

/** Writes the file aside first, so that a kill in the middle of the write leaves the earlier file whole. */
export const replaceFile = (path: string, content: unknown): void => {
  const unfinished = `${path}.${process.pid}`;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileSync(unfinished, JSON.stringify(content, null, 2), { mode: 0o600 });
  renameSync(unfinished, path);
};
