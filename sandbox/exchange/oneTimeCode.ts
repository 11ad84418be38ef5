import { TOTP } from 'otpauth';
import { now } from '../../src/model';
import type { TradingAccount } from './tradingAccount';

const generator = (account: TradingAccount): TOTP => new TOTP({ secret: account.credentials.totp_secret });

/** The code that the client's authenticator shows now. */
export const oneTimeCode = (account: TradingAccount): string =>
  generator(account).generate({ timestamp: now() });

/** Codes count for half a minute; the last and the next one are taken as well. */
export const isRightCode = (account: TradingAccount, code: unknown): boolean =>
  typeof code === 'string' &&
  generator(account).validate({ token: code, timestamp: now(), window: 1 }) !== null;
