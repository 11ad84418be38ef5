import type { QueryClient } from '@tanstack/react-query';
import { accountSlTargetKey } from '../../execution';
import { isBeingLoggedIn, isLoggedInByReload } from '../../execution/page';
import { atmValuesKey, quoteKey } from '../../marketdata';
import { isMarketOpen, isSessionMissed } from '../../marketdata/page';
import {
  accountLabel,
  type BrokerAccount,
  brokerAccountsKey,
  hasExpired,
  type InstrumentId,
  now,
  type PositionsStoryRow,
  streamAccountLabel,
  takesPart,
  tradingHours,
} from '../../model';
import { instrumentsOf, loadedInstruments, readList } from '../../model/page';
import { type SpotWiseSlTargetEntry, spotWiseSlTargetKey, storedSpotWiseSlTarget } from '../../orderupdates';
import { readAtmLevel } from '../engines/atmLimits/atmLevels';
import { lotSizeOf, storyOf } from '../engines/heldPositions';
import { mtmAccounts } from '../mtm/computeBrokerMtm';

export interface Missing {
  kind: 'instrument files' | 'positions' | 'lot sizes' | 'prices';
  what: string;
  accounts: string;
  /** What cannot act; every stop loss if left out. */
  idle?: string;
  /** What the trader can do; a reload if left out. */
  advice?: string;
}

/** The trader has to wait: a reload would begin the download anew. */
const stillLoading = {
  kind: 'instrument files',
  what: 'the instrument files are still loading, positions are not known yet',
  advice: 'Please wait',
} as const;

/** For so long after the opening many options have not been traded yet. */
const OPENING_MS = 15_000;
const isOpening = (): boolean => tradingHours(now() - OPENING_MS) === 'before';

/** Whether the broker's instrument list is missing. No reload would help, and `useMissingLists` tells the trader. */
const isListMissing = ({ brokerName }: BrokerAccount): boolean => {
  const lists = loadedInstruments();
  return lists !== undefined && instrumentsOf(lists, brokerName).isEmpty;
};

/** What helps all these accounts; nothing where a reload does. */
const adviceFor = (unread: readonly BrokerAccount[]): string | undefined => {
  if (unread.every(isBeingLoggedIn)) return 'The login is still under way, please wait';
  const isHelped = unread.every((account) => account.isPaperTrade || isLoggedInByReload(account));
  return isHelped ? undefined : 'Regenerate token';
};

/** The accounts that take part and whose positions are not known yet. */
export const unreadAccounts = (cache: QueryClient, primary: BrokerAccount): BrokerAccount[] =>
  mtmAccounts(primary, cache.getQueryData(brokerAccountsKey)?.data).filter(
    (account) =>
      (account.id === primary.id || takesPart(account)) &&
      !storyOf(cache, account.id) &&
      !isListMissing(account),
  );

/** Open positions without expired options: on paper these stay open, but get no prices, and nothing acts on them. */
export const heldBy = (cache: QueryClient, { id }: BrokerAccount): PositionsStoryRow[] =>
  storyOf(cache, id)?.filter((row) => row.netQuantity !== 0 && !hasExpired(row.tradingSymbol)) ?? [];

const hasPrice = (cache: QueryClient, id: InstrumentId | undefined): boolean =>
  Boolean(id && cache.getQueryData(quoteKey(id)));

/** Whether the account's own limits wait, because a price is missing without which its MTM is unknown. */
const lacksMtmForLimits = (cache: QueryClient, account: BrokerAccount): boolean => {
  const { sl, target } = cache.getQueryData(accountSlTargetKey(account.id)) ?? {};
  const isLimited = takesPart(account) && (Number(sl) || Number(target));
  return Boolean(isLimited) && heldBy(cache, account).some((row) => !hasPrice(cache, row.marketFeedId));
};

const namesOf = (accounts: readonly BrokerAccount[]): string => accounts.map(accountLabel).join(', ');
const symbolsOf = (rows: readonly PositionsStoryRow[]): string =>
  rows.map(({ tradingSymbol }) => tradingSymbol).join(', ');

/** Some feeds send no price of an option before its first trade of the day, and no reload brings one. */
const UNTRADED = {
  idle: 'stop losses there and on the MTM',
  advice: 'Press (Ctrl + R), or wait for trades there',
};

const withoutPrice = (cache: QueryClient, held: readonly PositionsStoryRow[]): PositionsStoryRow[] =>
  // The MTM looks by the other id.
  held.filter(({ instrumentId, marketFeedId }) =>
    [instrumentId, marketFeedId].some((id) => !hasPrice(cache, id)),
  );

/** Which other price the levels of the primary's positions lack. */
const lackingPrice = (
  cache: QueryClient,
  held: readonly PositionsStoryRow[],
  atmPremium: number,
): Pick<Missing, 'what' | 'idle'> | undefined => {
  const atmValues = cache.getQueryData(atmValuesKey);
  const spotLevels = readList<SpotWiseSlTargetEntry>(cache, spotWiseSlTargetKey, storedSpotWiseSlTarget);
  const withoutFuture = held.filter(
    ({ instrumentId, instrument }) =>
      spotLevels.some((level) => level.instrumentId === instrumentId) &&
      !atmValues?.[instrument]?.syntheticFuturesPrice,
  );
  if (withoutFuture.length > 0)
    return {
      what: `no synthetic future for the spot level of ${symbolsOf(withoutFuture)}`,
      idle: 'levels on the spot',
    };
  const hasAtmLimit = (['SL', 'Target'] as const).some((kind) => readAtmLevel(cache, kind)?.value);
  return held.length > 0 && hasAtmLimit && !atmPremium
    ? { what: 'no price of the ATM straddle', idle: 'limits on it' }
    : undefined;
};

/** What keeps the levels of a page from acting though prices come. */
export const whatIsMissing = (
  cache: QueryClient,
  primary: BrokerAccount,
  atmPremium: number,
): Missing | undefined => {
  const unread = unreadAccounts(cache, primary);
  if (unread.length > 0) {
    if (!loadedInstruments()) return { ...stillLoading, accounts: namesOf(unread) };
    const unexplained = unread.filter((account) => !isSessionMissed(streamAccountLabel(account)));
    if (unexplained.length === 0) return undefined;
    const accounts = namesOf(unexplained);
    const advice = adviceFor(unexplained);
    return { kind: 'positions', what: 'the positions cannot be read', accounts, advice };
  }
  if (!isMarketOpen()) return undefined;
  const held = heldBy(cache, primary);
  const unsized = held.filter((row) => !lotSizeOf(cache, row));
  if (unsized.length > 0)
    return {
      kind: 'lot sizes',
      what: `no lot size of ${symbolsOf(unsized)}`,
      accounts: accountLabel(primary),
    };
  if (isOpening()) return undefined;
  const untraded = withoutPrice(cache, held);
  if (untraded.length > 0) {
    const what = `no price of ${symbolsOf(untraded)}`;
    return { kind: 'prices', what, accounts: accountLabel(primary), ...UNTRADED };
  }
  const lack = lackingPrice(cache, held, atmPremium);
  if (lack) return { kind: 'prices', ...lack, accounts: accountLabel(primary) };
  const accounts = mtmAccounts(primary, cache.getQueryData(brokerAccountsKey)?.data);
  const unpriced = accounts.filter((account) => lacksMtmForLimits(cache, account));
  if (unpriced.length === 0) return undefined;
  return { kind: 'prices', what: 'the MTM is unknown', idle: 'own limits', accounts: namesOf(unpriced) };
};
