import { now } from '../model';

/** An id for a new rule: the time and nine random letters and digits. */
export const generateId = (): string =>
  now() + Array.from({ length: 9 }, () => Math.floor(Math.random() * 36).toString(36)).join('');
