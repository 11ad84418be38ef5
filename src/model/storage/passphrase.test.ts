import { describe, expect, it } from 'vitest';
import { decipher, encipher } from './passphrase';

// Written by crypto-js 4.2, as older versions of the program did.
const stored = {
  'a login with other letters': {
    passphrase: 'SavedLoginsKey',
    text: '{"email":"asha@pavona.test","password":"पासवर्ड ₹ ü 🔑"}',
    ciphered:
      'U2FsdGVkX19vmKgJJZeD0VPFpMj3ouQeH7y++SIvl4BS4NmuRE7W2TWWgdlmRmfYxEMJkVT128j88HL0EL6Ax9+P3g7OZQb/jx2UML+UT5M+f5W9dE4dgAbd3w1IycUs',
  },
  'an entry under a passphrase with other letters': {
    passphrase: 'Schlüssel ₹ 🔑',
    text: '{"qty":"1 E"}',
    ciphered: 'U2FsdGVkX1+lH9jh6thkx1Fv1MCW2U3NpabnXmoMgbA=',
  },
  'a list': {
    passphrase: 'StoreKey',
    text: JSON.stringify(Array.from({ length: 12 }, (_, id) => ({ id, value: '150.05' }))),
    ciphered:
      'U2FsdGVkX1+WQoSV/6MM7CM0jum0btknCgXEH8G9kAnWzwEVMo1m2tLO+zVfrkb2sILTNVfVB1XiXOB/nAXPxPScHi3SEgbe9qYcEsD4rd4JjyUzuwEk6qtmtl/sFuV+c0i8KXqjFrATinMQIZBvq4zXN15EFpMp7gncmSTSTQBkhMwuSCI8nXY6n6vYWQWQg6Bl9RN4Tha9ojXj008IdRcPx48YR+68CVQAK5S0k04IHaH3+UfQ0P/vEyX4LZkaJw0IhpKx5tFWiR7Ti/MIa9HwZL+dBEB8daJvylln+UX9Pu2nz6LIR4fQopJr7EszNyDibM7ohLheBU078Sk9g2zBXux8VDKBVuXeiicR9KUX6sh34jDQssKw7UJ3BY1DLVgnnOiiEFOqWEh6WXtEwKleqs07edqWUJHeZpw1inJFXptNy74NqtQxaMzedCNy',
  },
};

describe.each(Object.entries(stored))('%s', (_, { passphrase, text, ciphered }) => {
  it('is read as it was stored', () => expect(decipher(ciphered, passphrase)).toBe(text));
  it('cannot be read by another passphrase', () => expect(() => decipher(ciphered, 'other')).toThrow());
});

it('keeps a long text, and never writes it the same way twice', () => {
  const text = 'पासवर्ड 🔑 '.repeat(3000);
  const ciphered = encipher(text, 'ü');
  expect(decipher(ciphered, 'ü')).toBe(text);
  expect(encipher(text, 'ü')).not.toBe(ciphered);
});
