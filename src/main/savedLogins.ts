import { existsSync, readFileSync } from 'node:fs';
import { now } from '../model/clock';
import type { SavedLoginEntry } from '../shell/records';
import { homeFile, readFile, replaceFile } from './homeFile';

/** The file with the saved logins, whose data the page has enciphered. */
const savedLoginsFile = () => homeFile('pavona-saved.json');

const keyOf = (email: unknown) => (typeof email === 'string' ? email.trim().toLowerCase() : '');

/** Saves or deletes one login; a value that is no command becomes the file's content. */
export const writeCred = (command: unknown): boolean => {
  try {
    replaceFile(savedLoginsFile(), contentAfter(command));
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
    return readFile(savedLoginsFile());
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
