import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { accountSlTargetKey } from '../../execution';
import { readAccountBooks } from '../../execution/page';
import { atmValuesKey, quoteKey } from '../../marketdata';
import {
  createStandingNotice,
  isMarketOpen,
  priceMoves,
  registerCatchUp,
  renewLines,
} from '../../marketdata/page';
import {
  accountLabel,
  type BrokerAccount,
  brokerAccountsKey,
  getInstrumentDetails,
  type InstrumentId,
  indexContractExpirationsKey,
  now,
  type PositionsStoryRow,
  pause,
  primaryBrokerKey,
  takesPart,
  within,
} from '../../model';
import { instrumentsOf, loadedInstruments, readList } from '../../model/page';
import { type SpotWiseSlTargetEntry, spotWiseSlTargetKey, storedSpotWiseSlTarget } from '../../orderupdates';
import { readAtmLevel } from '../engines/atmLimits/atmLevels';
import { storyOf } from '../engines/heldPositions';
import { mtmAccounts } from '../mtm/computeBrokerMtm';

/** An index moves every second. */
const SILENCE_MS = 15_000;
/** How long a page may have no prices, or an account no positions, before the trader is told. */
const START_MS = 4000;
/** On a holiday no new line helps: the waits between two renewals double up to this. */
const LONGEST_WAIT_MS = 240_000;
const LOOK_EVERY_MS = 1000;
const BOOKS_PATIENCE_MS = 3000;
const READ_AGAIN_MS = 300;
const CANNOT_ACT = 'stop losses cannot act. Press (Ctrl + R)';

const isAnythingHeld = (cache: QueryClient): boolean =>
  mtmAccounts(cache.getQueryData(primaryBrokerKey), cache.getQueryData(brokerAccountsKey)?.data).some(
    ({ id }) => storyOf(cache, id)?.some((row) => row.netQuantity !== 0),
  );

/** One that looks once a second whether the page has what its levels need. */
interface Watcher {
  look(): void;
  end(): void;
}

/** Whether prices move that should. The last prices, which a new line sends again, are no move. */
const watchPrices = (cache: QueryClient, primary: () => BrokerAccount): Watcher => {
  const notice = createStandingNotice();
  let last = { moves: priceMoves(), clock: now() };
  let silentSince = performance.now();
  let renewsAfter = SILENCE_MS;

  const look = () => {
    const present = { moves: priceMoves(), clock: now() };
    const isSilent = present.moves === last.moves && present.clock !== last.clock && isMarketOpen();
    last = present;
    const isKnown = renewsAfter > SILENCE_MS;
    // A line that has been found silent stays so when the books show that nothing is held any more.
    if (!isSilent || !(isKnown || isAnythingHeld(cache))) {
      silentSince = performance.now();
      renewsAfter = SILENCE_MS;
      return notice.takeDown();
    }
    const silence = performance.now() - silentSince;
    if (silence >= (present.moves === 0 ? START_MS : SILENCE_MS))
      notice.show(`no prices, ${CANNOT_ACT}`, accountLabel(primary()));
    if (silence < renewsAfter) return;
    renewsAfter += Math.min(renewsAfter, LONGEST_WAIT_MS);
    renewLines();
  };
  return { look, end: notice.takeDown };
};

interface Missing {
  what: string;
  accounts: string;
}

/** `useMissingLists` tells of an account whose broker's instrument list is missing: no reload would help. */
const isListMissing = ({ brokerName }: BrokerAccount): boolean => {
  const lists = loadedInstruments();
  return lists !== undefined && instrumentsOf(lists, brokerName).isEmpty;
};

const heldBy = (cache: QueryClient, { id }: BrokerAccount): PositionsStoryRow[] =>
  storyOf(cache, id)?.filter(({ netQuantity }) => netQuantity !== 0) ?? [];

const hasPrice = (cache: QueryClient, id: InstrumentId | undefined): boolean =>
  Boolean(id && cache.getQueryData(quoteKey(id)));

/** Without one of its prices an account's MTM is unknown, and its own limits wait. */
const lacksMtmForLimits = (cache: QueryClient, account: BrokerAccount): boolean => {
  const { sl, target } = cache.getQueryData(accountSlTargetKey(account.id)) ?? {};
  const isLimited = takesPart(account) && (Number(sl) || Number(target));
  return Boolean(isLimited) && heldBy(cache, account).some((row) => !hasPrice(cache, row.marketFeedId));
};

/** What the levels of the primary's positions lack. */
const lackOf = (cache: QueryClient, primary: BrokerAccount, atmPremium: number): string | undefined => {
  const held = heldBy(cache, primary);
  const contracts = cache.getQueryData(indexContractExpirationsKey);
  const atmValues = cache.getQueryData(atmValuesKey);
  const spotLevels = readList<SpotWiseSlTargetEntry>(cache, spotWiseSlTargetKey, storedSpotWiseSlTarget);
  const lacks = {
    // The MTM looks by the other id.
    price: held.filter(({ instrumentId, marketFeedId }) =>
      [instrumentId, marketFeedId].some((id) => !hasPrice(cache, id)),
    ),
    'synthetic future for the spot level': held.filter(
      ({ instrumentId, instrument }) =>
        spotLevels.some((level) => level.instrumentId === instrumentId) &&
        !atmValues?.[instrument]?.syntheticFuturesPrice,
    ),
    'lot size': held.filter(({ instrument, expiry, netQuantity }) => {
      const { LotSize: lotSize } = getInstrumentDetails(contracts, instrument, expiry);
      // One that is larger than the position is not that of its contract.
      return !lotSize || lotSize > Math.abs(netQuantity);
    }),
  };
  const [lack] = Object.entries(lacks).filter(([, rows]) => rows.length > 0);
  if (lack) return `no ${lack[0]} of ${lack[1].map(({ tradingSymbol }) => tradingSymbol).join(', ')}`;
  const hasAtmLimit = (['SL', 'Target'] as const).some((kind) => readAtmLevel(cache, kind)?.value);
  return held.length > 0 && hasAtmLimit && !atmPremium ? 'no price of the ATM straddle' : undefined;
};

/** What keeps the levels of a page from acting though prices come. */
const whatIsMissing = (
  cache: QueryClient,
  primary: BrokerAccount,
  atmPremium: number,
): Missing | undefined => {
  const accounts = mtmAccounts(primary, cache.getQueryData(brokerAccountsKey)?.data);
  const unread = accounts.filter(
    (account) =>
      (account.id === primary.id || takesPart(account)) &&
      !storyOf(cache, account.id) &&
      !isListMissing(account),
  );
  if (unread.length > 0)
    return { what: 'the positions cannot be read', accounts: unread.map(accountLabel).join(', ') };
  const lack = lackOf(cache, primary, atmPremium);
  if (lack) return { what: lack, accounts: accountLabel(primary) };
  const unpriced = accounts.filter((account) => lacksMtmForLimits(cache, account));
  if (unpriced.length === 0) return undefined;
  return { what: 'no MTM for its own limits', accounts: unpriced.map(accountLabel).join(', ') };
};

const watchWhatIsMissing = (
  cache: QueryClient,
  primary: () => BrokerAccount,
  atmPremium: () => number,
): Watcher => {
  const notice = createStandingNotice();
  let since: number | undefined;
  const look = () => {
    const missing = whatIsMissing(cache, primary(), atmPremium());
    since = missing && (since ?? performance.now());
    if (!missing) notice.takeDown();
    else if (performance.now() - since! >= START_MS)
      notice.show(`${missing.what}, ${CANNOT_ACT}`, missing.accounts);
  };
  return { look, end: notice.takeDown };
};

/** The trader may have closed at his broker meanwhile. Without an answer in time the last known positions count. */
const readBooks = async (cache: QueryClient, accountId: number): Promise<void> => {
  const end = performance.now() + BOOKS_PATIENCE_MS;
  const isRead = () => within(end - performance.now(), readAccountBooks(cache, accountId)).catch(() => false);
  while (!(await isRead()) && performance.now() < end) await pause(READ_AGAIN_MS);
};

/**
 * A line can stay open and bring nothing, a feed may never have begun, and books may not answer. While positions are
 * open and no price moves, a notice stands and all lines are opened anew. The first prices after a lost line wait for the
 * books.
 */
export const useSilenceWatch = (primary: BrokerAccount, atmPremium: () => number): void => {
  const cache = useQueryClient();
  useEffect(() => registerCatchUp(() => readBooks(cache, primary.id)), [cache, primary.id]);
  const primaryNow = useEffectEvent(() => primary);
  const atmPremiumNow = useEffectEvent(atmPremium);
  useEffect(() => {
    const watchers = [watchPrices, watchWhatIsMissing].map((watch) =>
      watch(
        cache,
        () => primaryNow(),
        () => atmPremiumNow(),
      ),
    );
    const timer = setInterval(() => {
      for (const { look } of watchers) look();
    }, LOOK_EVERY_MS);
    return () => {
      clearInterval(timer);
      for (const { end } of watchers) end();
    };
  }, [cache]);
};
