import type { QueryClient } from '@tanstack/react-query';
import { multiplierOf, symbolAtPrimary } from '../../execution';
import {
  brokerAccountsKey,
  positionsStoryKey,
  primaryBrokerKey,
  readSymbol,
  roundToLot,
  setting,
  type TradingSymbol,
  userSettingsKey,
} from '../../model';

interface Part {
  tradingSymbol: TradingSymbol;
  /** Of the position, without a sign. */
  units: number;
}

/**
 * A part of the shown account's position, as it is at the primary. The keys act at all accounts, and each copy is shifted
 * and multiplied from there: with the figures of a family account that would happen twice.
 */
export const atPrimary = (cache: QueryClient, shownId: number, part: Part, lotSize: number): Part => {
  const primaryId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  const account = cache.getQueryData(brokerAccountsKey)?.data.find(({ id }) => id === shownId);
  if (!account || shownId === primaryId) return part;
  const netOf = (accountId: number, option: TradingSymbol): number => {
    const rows = cache.getQueryData(positionsStoryKey(accountId))?.data;
    return rows?.find((row) => row.tradingSymbol === option)?.netQuantity ?? 0;
  };
  const tradingSymbol = symbolAtPrimary(account, part.tradingSymbol);
  const [shown, there] = [netOf(shownId, part.tradingSymbol), netOf(primaryId, tradingSymbol)];
  const multiplier = multiplierOf(account, readSymbol(tradingSymbol).underlying) || 1;
  const isWhole = part.units >= Math.abs(shown);
  const units = isWhole ? roundToLot('upper', part.units / multiplier, lotSize) : part.units / multiplier;
  // A primary that takes no orders keeps what it holds.
  const isAsked = !setting(cache.getQueryData(userSettingsKey), 'disable_primary');
  const held = isAsked && shown * there > 0 ? Math.abs(there) : 0;
  // All of it is all there, too, but for what is too small for a copy.
  const most = isWhole ? units + lotSize / multiplier : units;
  return { tradingSymbol, units: held && most > held ? held : units };
};
