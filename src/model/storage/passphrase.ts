import { cbc } from '@noble/ciphers/aes.js';
import { md5 } from '@noble/hashes/legacy.js';
import { concatBytes, randomBytes, utf8ToBytes } from '@noble/hashes/utils.js';

/** What OpenSSL writes before the salt. */
const MARK = utf8ToBytes('Salted__');
const SALT_BYTES = 8;

/** Derives key and initialisation vector from the passphrase as OpenSSL does with MD5. */
const cipherOf = (passphrase: string, salt: Uint8Array) => {
  const secret = concatBytes(utf8ToBytes(passphrase), salt);
  const first = md5(secret);
  const second = md5(concatBytes(first, secret));
  return cbc(concatBytes(first, second), md5(concatBytes(second, secret)));
};

/** Enciphers a text in the salted form of OpenSSL, as base64. */
export const encipher = (text: string, passphrase: string): string => {
  const salt = randomBytes(SALT_BYTES);
  const bytes = concatBytes(MARK, salt, cipherOf(passphrase, salt).encrypt(utf8ToBytes(text)));
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
};

/** Throws for a text that was not enciphered under this passphrase. */
export const decipher = (base64: string, passphrase: string): string => {
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  const start = MARK.length + SALT_BYTES;
  const plain = cipherOf(passphrase, bytes.subarray(MARK.length, start)).decrypt(bytes.subarray(start));
  return new TextDecoder('utf-8', { fatal: true }).decode(plain);
};
