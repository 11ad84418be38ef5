import type { QueryClient } from '@tanstack/react-query';
import { type BrokerAccount, pause, perPage, setting, type TradingSymbol, takesPart } from '../../../model';
import { orderLabel } from '../../accounts/orderLabel';
import { keptHeldAlone } from '../../storedKeys';
import { copiedSymbol } from '../../ticket';
import { netQuantity } from '../decide/orderLimits';
import { type OrderSnapshot, takeSnapshot } from '../decide/snapshot';
import { tellOfOption } from '../tell/optionNotice';
import { noteChange, openLedger } from '../underway/ledger';

const LOOK_AGAIN_MS = 1000;

const textOf = (options: string): string =>
  `no stop loss watches ${options}, as the primary account holds none. To exit, choose the account in the positions`;

/** While orders are on their way, all accounts may still come to hold the option. */
const isOnItsWay = (market: OrderSnapshot, tradingSymbol: TradingSymbol): boolean =>
  market.accounts.some((account) => {
    const copied = copiedSymbol({ tradingSymbol }, account, market);
    return market.onItsWay(account.id, copied, 'BUY') + market.onItsWay(account.id, copied, 'SELL') > 0;
  });

const holdersOf = (market: OrderSnapshot, tradingSymbol: TradingSymbol): BrokerAccount[] =>
  market.accounts.filter(
    (account) =>
      account.id !== market.primary?.id &&
      takesPart(account) &&
      netQuantity(market, account.id, copiedSymbol({ tradingSymbol }, account, market)) !== 0,
  );

/** The options that are watched. The next page goes on with them. */
const watchedOn = perPage(() => new Set<TradingSymbol>());

/**
 * To be called once the orders that open an option count as on their way. If the primary's broker alone refuses, names
 * the accounts that hold the option without the primary, for as long as they do.
 */
export const nameHeldAlone = async (cache: QueryClient, tradingSymbol: TradingSymbol): Promise<void> => {
  const watched = watchedOn(cache);
  const { isPaperMode, settings } = takeSnapshot(cache);
  if (isPaperMode || setting(settings, 'disable_primary') || watched.has(tradingSymbol)) return;
  watched.add(tradingSymbol);
  noteChange(cache);
  const told = new Map<number, () => void>();
  for (;;) {
    const market = takeSnapshot(cache);
    const primaryId = market.primary?.id ?? 0;
    const isHeld = netQuantity(market, primaryId, tradingSymbol) !== 0;
    // A new page reads the positions only in its first seconds.
    const isUndecided = !market.hasStory(primaryId) || isOnItsWay(market, tradingSymbol);
    const isAnyUnread = market.accounts.some((account) => takesPart(account) && !market.hasStory(account.id));
    const holders = isHeld || isUndecided ? [] : holdersOf(market, tradingSymbol);
    for (const account of holders)
      if (!told.has(account.id)) {
        const copied = copiedSymbol({ tradingSymbol }, account, market);
        told.set(account.id, tellOfOption(orderLabel(account), copied, textOf));
      }
    for (const [id, takeBack] of told)
      if (!holders.some((account) => account.id === id)) {
        takeBack();
        told.delete(id);
      }
    if (isHeld || (holders.length === 0 && !isUndecided && !isAnyUnread)) break;
    await pause(LOOK_AGAIN_MS);
  }
  watched.delete(tradingSymbol);
  noteChange(cache);
};

/** What the last page has named may still be held alone. */
export const goOnNaming = (cache: QueryClient): void => {
  for (const tradingSymbol of openLedger(cache, keptHeldAlone, () => [...watchedOn(cache)]) ?? [])
    void nameHeldAlone(cache, tradingSymbol);
};
