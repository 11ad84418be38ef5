import { Secret, TOTP } from 'otpauth';
import { now } from '../model/clock';

/** The code that an authenticator shows at the time, by default now, for this Base32 secret. */
export const oneTimeCode = (secret: string, timestamp = now()): string =>
  new TOTP({ secret: Secret.fromBase32(secret), algorithm: 'SHA1', digits: 6, period: 30 }).generate({
    timestamp,
  });
