import { fromBase64, toBase64 } from './base64';
import { parseBody } from './replyBody';

/** Stands in a log line where a secret was. */
export const MASK = '***';

const SECRET_NAMES = [
  ...['password', 'old_password', 'new_password', 'AccessPassword', 'pin', 'mpin'],
  ...['totp', 'totp_secret', 'otp', 'code', 'checksum', 'request_token', 'uniqueKey'],
  ...['secretKey', 'InteractiveSecretKey', 'MarketSecretKey', 'api_secret', 'api_secrets'],
  ...['clientSecret', 'client_secret', 'clientSecretKey'],
  ...['token', 'authToken', 'access_token', 'accessToken', 'refresh_token', 'refreshToken'],
  ...['interactive_token', 'market_token', 'public_token', 'jwtToken', 'feedToken', 'sessionToken'],
  ...['susertoken', 'sessionId', 'sid', 'Auth', 'Authorization'],
].join('|');

const SECRET_NAME = new RegExp(`^(?:${SECRET_NAMES})$`, 'i');
const isSecret = (name: string): boolean => SECRET_NAME.test(name);

/**
 * A copy of a record, list or text in which the value of every secret field is masked, at any depth. Texts
 * are searched, too: JSON, forms, addresses, and the base64 in which some brokers wrap their JSON.
 */
export const maskSecrets = <Value>(value: Value): Value => mask(value, new Map()) as Value;

const mask = (value: unknown, copies: Map<object, unknown>): unknown => {
  if (typeof value === 'string') return maskText(value);
  if (typeof value !== 'object' || value === null) return value;
  if (value instanceof Error) return maskText(value.message);
  if (value instanceof Date) return value;

  const known = copies.get(value);
  if (known) return known;
  if (Array.isArray(value)) {
    const list: unknown[] = [];
    copies.set(value, list);
    for (const entry of value) list.push(mask(entry, copies));
    return list;
  }
  const fields = value as Record<string, unknown>;
  const record: Record<string, unknown> = {};
  copies.set(value, record);
  for (const name of Object.keys(fields)) record[name] = isSecret(name) ? MASK : mask(fields[name], copies);
  return record;
};

/** Most texts hold none of this and need no closer look. */
const MAY_HOLD_SECRET = new RegExp(`\\b(?:${SECRET_NAMES})\\b|eyJ|create-`, 'i');
/** Looks for a name only where a word begins: from each of its letters, a long one would be read to its end again. */
const FORM_FIELD = /(?<![\w-])([\w-]+)=([^&\s]*)/g;
/** Session tokens begin like this, and so does the base64 of a JSON record. */
const ENCODED_RECORD = /eyJ[\w+/=.-]*/g;
/** The account service takes a typed one-time code as the last part of these addresses. */
const ONE_TIME_CODE = /(?<=create-(?:angle-one|nirmal-bang)\/[^/\s]+\/)[^/?\s]+/g;

const maskText = (text: string): string => {
  if (!MAY_HOLD_SECRET.test(text)) return text;
  const [, form = '', content = ''] = /^(jData=)?(.*)$/s.exec(text)!;
  return form + (maskJson(content) ?? maskParts(content));
};

const maskParts = (text: string): string =>
  text
    .replace(FORM_FIELD, (field, name: string) => (isSecret(name) ? `${name}=${MASK}` : field))
    .replace(ENCODED_RECORD, (encoded) => maskJson(fromBase64(encoded)) ?? MASK)
    .replace(ONE_TIME_CODE, MASK);

const maskJson = (text?: string): string | undefined => {
  const record = readJson(text);
  return record && JSON.stringify(maskSecrets(record));
};

/** Nothing when the text is no JSON record or list. */
const readJson = (text = ''): object | undefined => {
  if (!/^\s*[{[]/.test(text)) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
};

/**
 * Base64 as it may stand in a text. That of a JSON record is found also where it follows on a slash. The whole run comes
 * first: cut at one of its own signs, what follows could no longer be read. Then a slash or a hyphen may part it from others.
 */
const ENCODED = [
  /eyJ[\w+/-]*=*|(?:(?!eyJ)[\w+/-]){6,}=*/g,
  /eyJ[\w-]*=*|(?:(?!eyJ)[\w-]){6,}=*/g,
  /eyJ[\w+/]*=*|(?:(?!eyJ)[\w+/]){6,}=*/g,
];

/**
 * A copy of a refusal in which none of the secrets that were sent stands in the other side's own words, whatever the
 * case of its letters, nor as an address writes them, nor in their base64. What is too short to tell from a word stays.
 */
export const maskRepeated = <Refusal>(refusal: Refusal, sent: unknown): Refusal => {
  const secrets = secretsIn(sent);
  if (refusal === undefined || secrets.length === 0) return refusal;
  const repeated = new RegExp(secrets.map(asPattern).join('|'), 'gi');

  const maskWords = (text: string): string =>
    ENCODED.reduce((masked, run) => masked.replace(run, maskOnce), text.replace(repeated, MASK));
  const maskIn = <Value>(value: Value): Value =>
    JSON.parse(JSON.stringify(value), (_name, part) => (typeof part === 'string' ? maskWords(part) : part));
  /** Base64 within base64 would otherwise take twice as long or more with each layer. */
  const known = new Map<string, string>();
  const maskOnce = (encoded: string): string => {
    const masked = known.get(encoded) ?? maskEncoded(encoded);
    known.set(encoded, masked);
    return masked;
  };
  const maskEncoded = (encoded: string): string => {
    const text = fromBase64(encoded.replaceAll('-', '+').replaceAll('_', '/')) ?? '';
    const body = readJson(text) ? parseBody(text) : text;
    const [given, masked] = [body, maskIn(body)].map(asText);
    return masked === given ? encoded : toBase64(masked!);
  };
  return maskIn(refusal);
};

/** What is neither letter nor digit may stand there as it is, or as its bytes, such as "%2F"; a space also as a plus. */
const asPattern = (text: string): string =>
  text.replace(/\W/gu, (sign) => {
    const bytes = Array.from(
      new TextEncoder().encode(sign),
      (byte) => `%${byte.toString(16).padStart(2, '0')}`,
    );
    return `(?:${sign.replace(/[\\^$.*+?()[\]{}|]/, '\\$&')}|${bytes.join('')}${sign === ' ' ? '|\\+' : ''})`;
  });
const asText = (body: unknown): string => (typeof body === 'string' ? body : JSON.stringify(body));

const SHORTEST_REPEATED = 4;

const readForm = (text: string): object | undefined =>
  text.includes('=') ? Object.fromEntries(new URLSearchParams(text)) : undefined;

/** The longest first: another may be a part of it. */
const secretsIn = (sent: unknown): string[] => {
  const secrets: string[] = [];
  JSON.stringify(sent, (name, value) => {
    if (typeof value !== 'string' && typeof value !== 'number') return value;
    const text = String(value);
    // Before some sessions stands what kind they are, or whose.
    if (isSecret(name)) secrets.push(text, text.split(/[ :]/).at(-1)!);
    secrets.push(...(text.match(ONE_TIME_CODE) ?? []));
    return readJson(text) ?? readJson(fromBase64(text)) ?? readForm(text);
  });
  return secrets
    .filter(({ length }) => length >= SHORTEST_REPEATED)
    .sort((one, other) => other.length - one.length);
};
