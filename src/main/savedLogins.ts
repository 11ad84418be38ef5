import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { now } from '../model/clock';
import type { SavedLoginEntry } from '../shell/records';

/** In the home folder, since page storage ends with the run. What a login holds is enciphered by the page. */
const savedLoginsFile = () => join(homedir(), '.pavona', 'pavona-saved.json');

const keyOf = (email: unknown) => (typeof email === 'string' ? email.trim().toLowerCase() : '');

/** Saves or deletes one login; a value that is no command becomes the file's content. */
export const writeCred = (command: unknown): boolean => {
  try {
    replaceFile(contentAfter(command));
    return true;
  } catch (error) {
    console.error('An unexpected error occurred in writeCred:', error);
    return false;
  }
};

export const deleteCred = (email: string): boolean => writeCred({ action: 'delete', email });

/** The file's content, null when there is none that can be read. */
export const getCred = (): unknown => {
  try {
    return existsSync(savedLoginsFile()) ? JSON.parse(readFileSync(savedLoginsFile(), 'utf8')) : null;
  } catch (error) {
    console.error('An unexpected error occurred in getCred:', error);
    return null;
  }
};

const contentAfter = (command: unknown): unknown => {
  if (typeof command !== 'object' || command === null || Array.isArray(command)) return command;
  const { action, remove, email, data } = command as Record<string, unknown>;
  const key = keyOf(email);

  if (action === 'delete' || remove === true)
    return readLogins().filter((login) => !key || keyOf(login.email) !== key);

  if (action === 'save' || (key && data !== undefined)) {
    const saved = { email: String(email ?? '').trim(), data: data as string, updatedAt: now() };
    return [saved, ...readLogins().filter((login) => keyOf(login.email) !== key)].sort(
      (one, other) => (other.updatedAt ?? 0) - (one.updatedAt ?? 0),
    );
  }
  return command;
};

/** The saved logins, also from a file that holds only one of them or a bare text. */
const readLogins = (): Partial<SavedLoginEntry>[] => {
  if (!existsSync(savedLoginsFile())) return [];
  const text = readFileSync(savedLoginsFile(), 'utf8');
  let content: unknown;
  try {
    content = JSON.parse(text);
  } catch {
    return [];
  }
  if (Array.isArray(content)) return content;
  if (typeof content === 'string') return [{ email: 'saved', data: content, updatedAt: now() }];
  return content && typeof content === 'object' ? [content] : [];
};

/** A kill in the middle of the write leaves the earlier file whole. */
const replaceFile = (content: unknown) => {
  const path = savedLoginsFile();
  const unfinished = `${path}.${process.pid}`;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileSync(unfinished, JSON.stringify(content, null, 2), { mode: 0o600 });
  renameSync(unfinished, path);
};
