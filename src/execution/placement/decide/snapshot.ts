import type { QueryClient } from '@tanstack/react-query';
import { atmValuesKey, quoteKey } from '../../../marketdata';
import {
  type BrokerAccount,
  BrokersAlias,
  brokerAccountsKey,
  type ContractExpirations,
  type InstrumentId,
  indexContractExpirationsKey,
  isOn,
  netQuantityIn,
  type PositionsStoryRow,
  primaryBrokerKey,
  primaryOf,
  roundingOf,
  type Side,
  type UserSettings,
  userSettingsKey,
} from '../../../model';
import { shareInLots } from '../../accounts/copyTerms';
import { stories } from '../../accounts/stories';
import { failedBrokersKey, stopOrderPlacementKey } from '../../keys';
import { debtsOf, hasExitFailed, quantityOwed, quantityUnsent, quantityUnwanted } from '../owed/owedExits';
import { isUnlisted, sideOrdersOf } from '../underway/accountOrders';
import { quantityOnItsWay, quantityResting } from '../underway/ordersOnTheirWay';

/**
 * All that decides on an order. Settings and accounts stay as they were when it was taken. The functions tell the positions,
 * orders and prices of now, on purpose: an exit that has waited is cut by what its account holds by then.
 */
export interface OrderSnapshot {
  settings: UserSettings;
  isPaperMode: boolean;
  /** As the account service lists them. */
  accounts: readonly BrokerAccount[];
  primary?: BrokerAccount;
  /** Broker kind whose feed the quotes come from. */
  feedBroker?: BrokersAlias;
  /** Ids of the accounts that take no new orders. */
  stopped: Record<number, boolean>;
  /** Whether no safe exit runs on a stopped account: then the primary's exits still reach it. */
  waitsForUser: (accountId: number) => boolean;
  contracts: ContractExpirations;
  /** Nothing while it is unknown. */
  atmStrike: (underlying: string) => number | undefined;
  positions: (accountId: number) => readonly PositionsStoryRow[];
  /** What the page shows of an option, in units. */
  shown: (accountId: number, tradingSymbol: string) => number;
  /** False while the account's positions have never been read: it may hold anything. */
  hasStory: (accountId: number) => boolean;
  /** Whether a position counts as open though its broker's last answer lacks it. */
  isUnlisted: (accountId: number, tradingSymbol: string) => boolean;
  /** The units that an account has ordered and its positions do not show yet. */
  onItsWay: (accountId: number, tradingSymbol: string, side: Side) => number;
  /** Units on their way that somebody else, or an exit that rested, has traded. */
  outsideOnItsWay: (accountId: number, tradingSymbol: string, side: Side) => number;
  /** Units on their way that the program has ordered, but not as exits. */
  entriesOnItsWay: (accountId: number, tradingSymbol: string, side: Side) => number;
  /** Units on their way that are surely traded, whoever has traded them. */
  tradedOnItsWay: (accountId: number, tradingSymbol: string, side: Side) => number;
  /** Units on their way of exits that still wait for their occasion. */
  waiting: (accountId: number, tradingSymbol: string, side: Side) => number;
  /** The units of the program's exits that wait at the account's broker for their price. */
  resting: (accountId: number, tradingSymbol: string, side: Side) => number;
  /** Units of the resting exits that are stop orders. */
  restingStops: (accountId: number, tradingSymbol: string, side: Side) => number;
  /** Whether an exit has failed there, and nothing has made up for it. */
  hasExitFailed: (accountId: number, tradingSymbol: string, side: Side) => boolean;
  /** The units that an account owes to exits that are repeated. */
  owed: (accountId: number, tradingSymbol: string) => number;
  /** Units that an account owes and has not sent, or not again. */
  unsent: (accountId: number, tradingSymbol: string, side: Side) => number;
  /** Whether an account owed an exit of the option when the last page ended, and its positions have not come since. */
  owedOnLastPage: (accountId: number, tradingSymbol: string) => boolean;
  /** The units on their way of exits that nobody wants any more. */
  unwanted: (accountId: number, tradingSymbol: string) => number;
  /** Units owed and not sent; nothing where the account has not tried to pay since that moment of the page's clock. */
  unpaidSince: (moment: number, accountId: number, tradingSymbol: string, side: Side) => number | undefined;
  /** Last price by the feed's id; 0 when there is none. */
  quote: (id: InstrumentId) => number;
  toWholeLots: (quantity: number, lotSize: number) => number;
}

export const takeSnapshot = (cache: QueryClient): OrderSnapshot => {
  const settings = cache.getQueryData(userSettingsKey) ?? {};
  const accounts = cache.getQueryData(brokerAccountsKey)?.data ?? [];
  const primary = primaryOf(accounts);
  const atmValues = cache.getQueryData(atmValuesKey);
  const failed = cache.getQueryData(failedBrokersKey) ?? [];
  return {
    settings,
    isPaperMode: isOn(settings.isPaperMode),
    accounts,
    primary,
    feedBroker: (primary ?? cache.getQueryData(primaryBrokerKey))?.brokerName,
    stopped: cache.getQueryData(stopOrderPlacementKey) ?? {},
    waitsForUser: (accountId) => failed.some(({ broker }) => broker.id === accountId),
    contracts: cache.getQueryData(indexContractExpirationsKey) ?? {},
    atmStrike: (underlying) => atmValues?.[underlying]?.atmPrice,
    positions: (accountId) => stories.read(cache, accountId)?.data ?? [],
    shown: (accountId, tradingSymbol) =>
      netQuantityIn(stories.readShown(cache, accountId)?.data, tradingSymbol),
    hasStory: (accountId) => stories.read(cache, accountId) !== undefined,
    isUnlisted: (accountId, tradingSymbol) => isUnlisted(cache, accountId, tradingSymbol),
    onItsWay: (accountId, tradingSymbol, side) => quantityOnItsWay(cache, accountId, tradingSymbol, side),
    outsideOnItsWay: (accountId, tradingSymbol, side) =>
      sideOrdersOf(cache, accountId, tradingSymbol, side).tradedBeside,
    entriesOnItsWay: (accountId, tradingSymbol, side) =>
      sideOrdersOf(cache, accountId, tradingSymbol, side).entriesInFlight,
    tradedOnItsWay: (accountId, tradingSymbol, side) =>
      sideOrdersOf(cache, accountId, tradingSymbol, side).tradedInFlight,
    waiting: (accountId, tradingSymbol, side) =>
      sideOrdersOf(cache, accountId, tradingSymbol, side).waitingExits,
    resting: (accountId, tradingSymbol, side) => quantityResting(cache, accountId, tradingSymbol, side),
    restingStops: (accountId, tradingSymbol, side) =>
      sideOrdersOf(cache, accountId, tradingSymbol, side).restingStops.units,
    hasExitFailed: (accountId, tradingSymbol, side) =>
      hasExitFailed(cache, { accountId, tradingSymbol, side }),
    owed: (accountId, tradingSymbol) => quantityOwed(cache, accountId, tradingSymbol),
    unsent: (accountId, tradingSymbol, side) => quantityUnsent(cache, { accountId, tradingSymbol, side }),
    owedOnLastPage: (accountId, tradingSymbol) =>
      debtsOf(cache, accountId, tradingSymbol, ({ isUnread = false }) => isUnread).length > 0,
    unwanted: (accountId, tradingSymbol) => quantityUnwanted(cache, accountId, tradingSymbol),
    unpaidSince: (moment, accountId, tradingSymbol, side) =>
      sideOrdersOf(cache, accountId, tradingSymbol, side).day.hasPaidSince(moment)
        ? quantityUnsent(cache, { accountId, tradingSymbol, side })
        : undefined,
    quote: (id) => Number(cache.getQueryData(quoteKey(id))) || 0,
    toWholeLots: (quantity, lotSize) => shareInLots(roundingOf(settings), quantity, lotSize),
  };
};

/** Paper trading goes by MultiTrade's ids. */
const idsOf = (brokerName: BrokersAlias | undefined): BrokersAlias | undefined =>
  brokerName === BrokersAlias.PAPERTRADE ? BrokersAlias.MULTITRADE : brokerName;

/** Whether an instrument id means the same at both kinds of broker. */
export const shareIds = (one: BrokersAlias | undefined, other: BrokersAlias | undefined): boolean =>
  idsOf(one) === idsOf(other);
