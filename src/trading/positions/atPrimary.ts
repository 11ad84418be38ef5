import type { QueryClient } from '@tanstack/react-query';
import { multiplierOf, symbolAtPrimary } from '../../execution';
import { quantityOnItsWay } from '../../execution/page';
import {
  type BrokerAccount,
  brokerAccountsKey,
  type PositionsStoryRow,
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

interface PartToClose extends Part {
  /** To be ordered at the shown account, and at no other. */
  isAlone?: boolean;
}

const familyAccount = (cache: QueryClient, shownId: number): BrokerAccount | undefined =>
  shownId === cache.getQueryData(primaryBrokerKey)?.id
    ? undefined
    : cache.getQueryData(brokerAccountsKey)?.data.find(({ id }) => id === shownId);

/** An option of the shown account as the primary trades it: each copy is shifted from there. */
export const optionAtPrimary = (
  cache: QueryClient,
  shownId: number,
  option: TradingSymbol,
): TradingSymbol => {
  const account = familyAccount(cache, shownId);
  return account ? symbolAtPrimary(account, option) : option;
};

/**
 * What closes a part of the shown account's position. The keys act at all accounts, and each copy is shifted and multiplied from
 * the primary: with the figures of a family account that would happen twice. What the primary does not hold is closed at the
 * shown account alone: at all, the last exit of an option takes everything, and any would be the last one.
 */
export const partToClose = (
  cache: QueryClient,
  shownId: number,
  part: Part,
  lotSize: number,
): PartToClose => {
  const account = familyAccount(cache, shownId);
  if (!account) return part;
  const primaryId = cache.getQueryData(primaryBrokerKey)?.id ?? 0;
  const [shownRows, primaryRows] = [shownId, primaryId].map(
    (id) => cache.getQueryData(positionsStoryKey(id))?.data,
  );
  const netIn = (rows: readonly PositionsStoryRow[] | undefined, option: TradingSymbol): number =>
    rows?.find((row) => row.tradingSymbol === option)?.netQuantity ?? 0;
  const tradingSymbol = symbolAtPrimary(account, part.tradingSymbol);
  const [shown, there] = [netIn(shownRows, part.tradingSymbol), netIn(primaryRows, tradingSymbol)];
  // A primary that takes no orders keeps what it holds.
  const isAsked = !setting(cache.getQueryData(userSettingsKey), 'disable_primary');
  const held = isAsked && shown * there > 0 ? Math.abs(there) : 0;
  // Its broker may be late to show what it has just opened.
  const mayHold =
    !primaryRows || quantityOnItsWay(cache, primaryId, tradingSymbol, shown < 0 ? 'SELL' : 'BUY') > 0;
  if (isAsked && shown !== 0 && !held && !mayHold) return { ...part, isAlone: true };
  const multiplier = multiplierOf(account, readSymbol(tradingSymbol).underlying) || 1;
  const isWhole = part.units >= Math.abs(shown);
  const units = isWhole ? roundToLot('upper', part.units / multiplier, lotSize) : part.units / multiplier;
  // All of it is all there, too, but for what is too small for a copy.
  const most = isWhole ? units + lotSize / multiplier : units;
  return { tradingSymbol, units: held && most > held ? held : units };
};
