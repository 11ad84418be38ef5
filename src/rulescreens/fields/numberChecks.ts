import { readNumber } from '../../rules';

type Typed = string | number | null | undefined;

/** All these checks accept an empty field. */
export const unlessNumber = (label: string, typed: Typed): string | undefined =>
  Number.isNaN(readNumber(typed)) ? `${label} must be a valid number` : undefined;

const tooSmall = (label: string) => `${label} must be greater than 0`;

export const unlessZeroOrMore = (label: string, typed: Typed): string | undefined =>
  (readNumber(typed) ?? 0) < 0 ? tooSmall(label) : unlessNumber(label, typed);

export const unlessAboveZero = (label: string, typed: Typed): string | undefined =>
  (readNumber(typed) ?? 1) <= 0 ? tooSmall(label) : unlessNumber(label, typed);

export const hasErrors = (errors: Record<string, string | undefined>): boolean =>
  Object.values(errors).some(Boolean);

/** The errors that are left when these fields have been changed. */
export const withoutErrorsOf = <Errors extends object>(errors: Errors | undefined, changed: object): Errors =>
  Object.fromEntries(Object.entries(errors ?? {}).filter(([field]) => !(field in changed))) as Errors;
