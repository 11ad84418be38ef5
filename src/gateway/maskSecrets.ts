import { fromBase64, toBase64 } from './base64';
import { parseBody } from './replyBody';

/** Takes the place of a secret in a log line. */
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

/** Only a text that matches can hold a secret. Most do not, and need no closer look. */
const MAY_HOLD_SECRET = new RegExp(`\\b(?:${SECRET_NAMES})\\b|eyJ|create-`, 'i');
/** Names are looked for only at the start of a word. Otherwise a long word would be read again from each letter. */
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

/** The record or list that the text holds as JSON; nothing for any other text. */
const readJson = (text = ''): object | undefined => {
  if (!/^\s*[{[]/.test(text)) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
};

/**
 * Patterns that find base64 in a text. All begin anew at "eyJ", as the base64 of a JSON record does. The first takes
 * the whole run, because base64 that is cut at one of its own signs cannot be read. The second ends at a slash, the
 * third at a hyphen, since either may also part two pieces.
 */
const ENCODED = [
  /eyJ[\w+/-]*=*|(?:(?!eyJ)[\w+/-]){6,}=*/g,
  /eyJ[\w-]*=*|(?:(?!eyJ)[\w-]){6,}=*/g,
  /eyJ[\w+/]*=*|(?:(?!eyJ)[\w+/]){6,}=*/g,
];

/**
 * A copy of a refusal in which the secrets that were sent are masked wherever the other side repeats them: in capitals
 * or small letters, encoded as in an address, or in base64. A secret that is too short to tell from a word stays.
 */
export const maskRepeated = <Refusal>(refusal: Refusal, sent: unknown): Refusal => {
  const secrets = secretsIn(sent);
  if (refusal === undefined || secrets.length === 0) return refusal;
  const repeated = new RegExp(secrets.map(asPattern).join('|'), 'gi');

  const maskWords = (text: string): string =>
    ENCODED.reduce((masked, run) => masked.replace(run, maskOnce), text.replace(repeated, MASK));
  const maskIn = <Value>(value: Value): Value =>
    JSON.parse(JSON.stringify(value), (_name, part) => (typeof part === 'string' ? maskWords(part) : part));
  /** Masked forms of base64 that was read before. Without them, each layer of base64 would at least double the time. */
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

/** Also finds the text as an address encodes it: other signs than letters and digits as "%2F", a space also as "+". */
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

/** The secrets in what was sent, the longest first, because a shorter one may be a part of it. */
const secretsIn = (sent: unknown): string[] => {
  const secrets: string[] = [];
  JSON.stringify(sent, (name, value) => {
    if (typeof value !== 'string' && typeof value !== 'number') return value;
    const text = String(value);
    // Some session tokens follow a word that names their kind or their owner.
    if (isSecret(name)) secrets.push(text, text.split(/[ :]/).at(-1)!);
    secrets.push(...(text.match(ONE_TIME_CODE) ?? []));
    return readJson(text) ?? readJson(fromBase64(text)) ?? readForm(text);
  });
  return secrets
    .filter(({ length }) => length >= SHORTEST_REPEATED)
    .sort((one, other) => other.length - one.length);
};
