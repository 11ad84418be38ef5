import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';

/** Page storage ends with the run; what is to outlive it stands in the home folder. */
export const homeFile = (name: string): string => join(homedir(), '.pavona', name);

/** Throws for a file that is no JSON. Nothing when there is none. */
export const readFile = (path: string): unknown =>
  existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : null;

/** A kill in the middle of the write leaves the earlier file whole. */
export const replaceFile = (path: string, content: unknown): void => {
  const unfinished = `${path}.${process.pid}`;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileSync(unfinished, JSON.stringify(content, null, 2), { mode: 0o600 });
  renameSync(unfinished, path);
};
