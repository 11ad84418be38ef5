import {
  type DataTag,
  hashKey,
  type QueryClient,
  QueryObserver,
  useQueries,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import { useEffectEvent } from 'react';
import { registerBookReader, settleOrders, watchOrphans } from '../../execution/reports';
import { debounce } from '../../marketdata';
import {
  type BrokerAccount,
  BrokersAlias,
  brokerAccountsKey,
  PAPER_ACCOUNT_ID,
  positionsStoryKey,
  setting,
  type TradingSymbol,
  takesPart,
  userSettingsKey,
  within,
} from '../../model';
import { onNewInstruments, useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import { logError } from '../../shell/logging/page';
import { overwriteAsItIs, removeEntry } from '../cacheWrites';
import { positionsKey } from '../keys';
import type { CachedPositions } from '../records';
import { constructPositionsStory } from './constructPositionsStory';
import { learnHiddenUnits } from './hiddenPositions';
import { fetchNewestPositions } from './newestPositions';

const hasPositions = ({ brokerName, token }: BrokerAccount): boolean => {
  if (!token || brokerName === BrokersAlias.PAPERTRADE) return false;
  return brokerName !== BrokersAlias.XTS || Boolean(token.interactive_url);
};

const LEARNING_MS = 2000;

/** Only what was carried in tells whether a trade of today has opened a position, or closed one that is not shown. */
const readPositions = async (cache: QueryClient, broker: BrokerAccount): Promise<CachedPositions> => {
  const learning = within(LEARNING_MS, learnHiddenUnits(cache, broker)).then(
    () => true,
    () => false,
  );
  const positions = await fetchNewestPositions(cache, broker);
  return (await learning) ? positions : { ...positions, isBehind: true };
};

const positionsQuery = (cache: QueryClient, broker: BrokerAccount) => ({
  queryKey: positionsKey(broker.id),
  queryFn: () => readPositions(cache, broker),
  enabled: hasPositions(broker),
});

/** The positions of one account as its broker tells them. A paper account has none: see its order book. */
export const useXtsPositions = (account: BrokerAccount) => {
  const cache = useQueryClient();
  const broker = account.isPaperTrade
    ? { ...account, brokerName: BrokersAlias.PAPERTRADE, id: PAPER_ACCOUNT_ID }
    : account;
  return useQuery(positionsQuery(cache, broker));
};

/** The positions of all copying accounts. `refetchAll` waits for every answer, also for those that fail. */
export const useCopyTradingPositions = () => {
  const cache = useQueryClient();
  const settings = cache.getQueryData(userSettingsKey);
  const accounts = cache.getQueryData(brokerAccountsKey)?.data ?? [];
  const results = useQueries({
    queries: accounts.filter(takesPart).map((account) => {
      const query = positionsQuery(cache, account);
      return { ...query, enabled: query.enabled && !setting(settings, 'isPaperMode') };
    }),
  });
  return { results, refetchAll: () => Promise.all(results.map(({ refetch }) => refetch())) };
};

/** What the placement core asks when it wants to know what has become of its orders. */
interface StoryBooks {
  /** Reads the entry anew from which the story is built. */
  refresh(): Promise<boolean>;
  /** Whether that entry is known to be older than a trade of the option. */
  lacks?(tradingSymbol: TradingSymbol): boolean;
}

/**
 * Keeps an account's story in step with the entry that it is built from: the positions or, on paper, the orders. An
 * account without that entry has no story, because it may hold anything. The mounting component is not drawn again.
 */
export const usePositionsStory = (
  account: BrokerAccount,
  source: DataTag<readonly unknown[], unknown>,
  books: StoryBooks,
): void => {
  const cache = useQueryClient();
  const refresh = useEffectEvent(() => books.refresh());
  const lacks = useEffectEvent((tradingSymbol: TradingSymbol) => books.lacks?.(tradingSymbol) === true);
  const { primaryBroker, thirdPartyBroker, setCustomStrikePriceMapper } = useInstrumentStoreContext();
  // The ids of the neighbouring strikes are only used for their prices, which come from the primary's feed.
  const build = useEffectEvent(() =>
    constructPositionsStory(cache, thirdPartyBroker, account, primaryBroker, setCustomStrikePriceMapper),
  );

  // Another primary account has other instrument ids.
  useWhenChanged([cache, account.id, hashKey(source), primaryBroker], () => {
    let isMounted = true;
    const key = positionsStoryKey(account.id);
    const writeStory = async (): Promise<boolean> => {
      if (cache.getQueryData(source) === undefined) return false;
      try {
        const story = await build();
        if (!isMounted) return false;
        overwriteAsItIs(cache, key, story);
        settleOrders(cache, account.id);
        watchOrphans(cache, account);
        return true;
      } catch (failure) {
        logError('A positions story cannot be built', { failure: String(failure) });
        // The last story still counts, unless it says that the account holds nothing.
        if (isMounted && cache.getQueryData(key)?.data.length === 0) removeEntry(cache, key);
        return false;
      }
    };
    const rebuild = debounce(writeStory, 0);
    const read = async () => (await refresh()) && writeStory();
    const stopReading = registerBookReader(cache, account.id, read, lacks);
    const observer = new QueryObserver(cache, { queryKey: source, enabled: false });
    const stopWatching = observer.subscribe(() => rebuild.ask());
    const stopListening = onNewInstruments(rebuild.ask);
    rebuild.ask();
    return () => {
      isMounted = false;
      stopWatching();
      stopListening();
      stopReading();
      rebuild.cancel();
    };
  });
};
