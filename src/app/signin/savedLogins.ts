import { decipher, deployment, encipher } from '../../model';

/** A login that the user asked to remember. */
export interface SavedLogin {
  email: string;
  /** Empty when only the e-mail is known. */
  password: string;
  /** When it was saved, in milliseconds since 1970. */
  updatedAt?: number;
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;

export const encipherLogin = ({ email, password }: SavedLogin): string =>
  encipher(JSON.stringify({ email, password }), deployment().account.secretKey);

/** The content of an enciphered text; null when it cannot be read. */
const readCiphered = (text: unknown): unknown => {
  try {
    return JSON.parse(decipher(String(text), deployment().account.secretKey));
  } catch {
    return null;
  }
};

/** The login in a record. A record without an e-mail is no login. */
const loginOf = (record: unknown): SavedLogin[] => {
  if (!isRecord(record) || !record.email) return [];
  const { email, password, updatedAt } = record;
  return [
    {
      email: String(email),
      password: typeof password === 'string' ? password : '',
      updatedAt: Number(updatedAt) || undefined,
    },
  ];
};

const readEntry = (entry: unknown): SavedLogin[] => {
  if (typeof entry === 'string') return loginOf(readCiphered(entry));
  if (!isRecord(entry) || !entry.data) return loginOf(entry);
  const login = readCiphered(entry.data);
  if (!isRecord(login)) return [];
  return loginOf({
    ...login,
    email: login.email || entry.email,
    updatedAt: entry.updatedAt ?? login.updatedAt,
  });
};

export const isSameEmail = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase();

/** The logins in a saved-logins file, also in one of an older version, once for each e-mail. */
export const readSavedLogins = (content: unknown): SavedLogin[] => {
  const logins: SavedLogin[] = [];
  if (Array.isArray(content)) logins.push(...content.flatMap(readEntry));
  else if (typeof content === 'string') logins.push(...[readCiphered(content)].flat().flatMap(loginOf));
  return logins.filter(
    ({ email }, place) => logins.findIndex((login) => isSameEmail(login.email, email)) === place,
  );
};

/** The logins whose e-mail contains what is typed; all of them when nothing is. */
export const matchingLogins = (logins: readonly SavedLogin[], typed: string): SavedLogin[] => {
  const text = typed.trim().toLowerCase();
  return logins.filter(({ email }) => email.toLowerCase().includes(text));
};
