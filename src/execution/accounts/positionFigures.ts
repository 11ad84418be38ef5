import { cacheFamily } from '../../model/page';
import { unrealizedMtmKey } from '../keys';

const familyOf = (accountId: number) =>
  cacheFamily((tradingSymbol: string) => unrealizedMtmKey(tradingSymbol, accountId));

const families = new Map<number, ReturnType<typeof familyOf>>();

/** The MTM of an account's open positions by their symbols, for code that reads or writes all of them often. */
export const positionFiguresOf = (accountId: number) => {
  const family = families.get(accountId) ?? familyOf(accountId);
  families.set(accountId, family);
  return family;
};
