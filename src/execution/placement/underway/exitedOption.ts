import type { QueryClient } from '@tanstack/react-query';
import {
  type BrokerAccount,
  brokerAccountsKey,
  primaryBrokerKey,
  type Side,
  setting,
  userSettingsKey,
} from '../../../model';
import { stories } from '../../accounts/stories';
import { copiedSymbol, openingSide } from '../../ticket';
import type { SideOrders } from '../side/sideOrders';
import { isUnlisted, sideOrdersOf } from './accountOrders';

/** An option of an account, as an exit sees it. */
export interface ExitedOption {
  accountId: number;
  tradingSymbol: string;
  /** The side that closes. */
  side: Side;
  /** Counts all that the page shows, also what was carried overnight, which orders for all accounts leave alone. */
  withCarried?: boolean;
}

/** An option that an exit has left open. */
export interface LeftOpen extends ExitedOption {
  /** Units that the exit should have closed. */
  units: number;
}

/** Orders that wait at the broker, with nothing left to close. */
export interface Orphans extends ExitedOption {
  /** When the position was closed, in milliseconds since 1970. */
  closedAt: number;
  /** The orders that the page knew then; absent until it has the day's orders. */
  ids?: string[];
  /** Units held before the position was closed. An order for more than that was not only to close it. */
  heldBefore?: number;
  /** An exit of everything has left these orders, and the program takes none of them back. */
  isEntry?: boolean;
}

/** What the account has traded today to close and to open the option, and what it holds: by the story, in units. */
export const figuresOf = (
  cache: QueryClient,
  { accountId, tradingSymbol, side, withCarried }: ExitedOption,
) => {
  const story = withCarried ? stories.readShown(cache, accountId) : stories.read(cache, accountId);
  const row = story?.data.find((each) => each.tradingSymbol === tradingSymbol);
  const [closed = 0, opened = 0] =
    side === 'BUY'
      ? [row?.closedBuyQuantity, row?.closedSellQuantity]
      : [row?.closedSellQuantity, row?.closedBuyQuantity];
  return { closed, opened, held: (row?.netQuantity ?? 0) * (side === 'BUY' ? -1 : 1) };
};

export const exitsOf = (cache: QueryClient, { accountId, tradingSymbol, side }: ExitedOption): SideOrders =>
  sideOrdersOf(cache, accountId, tradingSymbol, side);

/** The same option once its position has been turned round. */
export const turnedRound = <Option extends Pick<ExitedOption, 'side'>>(option: Option): Option => ({
  ...option,
  side: openingSide({ orderSide: option.side }),
});

export const entriesOf = (cache: QueryClient, option: ExitedOption): SideOrders =>
  exitsOf(cache, turnedRound(option));

/**
 * Whether an order at all accounts only closes, by what the primary holds and what the trader has ordered there
 * already. Then it is an exit. Otherwise an account whose share of a lot is no whole one would keep a part when a
 * position is bought back lot by lot.
 */
export const onlyCloses = (
  cache: QueryClient,
  { units, ...order }: Omit<ExitedOption, 'accountId'> & { units: number },
): boolean => {
  const primary = cache.getQueryData(primaryBrokerKey);
  // A primary that takes no orders tells nothing of what the family holds.
  if (!primary || setting(cache.getQueryData(userSettingsKey), 'disable_primary')) return false;
  const option = { ...order, accountId: primary.id };
  const entries = entriesOf(cache, option);
  // An exit would wait for what the primary is still to open, and for a broker who lists the position no more.
  const isUnlistedAt = (account: BrokerAccount) =>
    isUnlisted(cache, account.id, copiedSymbol(order, account, { primary }));
  if (entries.doubtfulInFlight > 0 || cache.getQueryData(brokerAccountsKey)?.data.some(isUnlistedAt))
    return false;
  return units <= figuresOf(cache, option).held + entries.inFlight() - exitsOf(cache, option).byHandInFlight;
};

/** What had been opened by a moment of the page's clock, in units, and what was about to be. */
interface OpenedBefore {
  since: number;
  opened: number;
  entering: number;
}

/** How many of the units held were ordered after that moment. An exit from before then leaves them alone. */
export const openedLater = (
  cache: QueryClient,
  option: ExitedOption,
  { since, opened, entering }: OpenedBefore,
  present = figuresOf(cache, option),
): number => {
  const more = Math.max(0, present.opened - opened);
  // An entry that was on its way may have filled without the page having heard of it.
  return Math.max(more - entering, Math.min(more, entriesOf(cache, option).day.enteredSince(since)));
};
