import { cacheKey } from './cache/cacheKey';
import type {
  BrokerAccount,
  ContractExpirations,
  IndexMetricsSample,
  MtmPoint,
  NavInsData,
  PositionsStoryRow,
  XtsMarketSession,
} from './records';

/** The account whose feed drives the market data; the paper-trade account has the id -1. */
export const primaryBrokerKey = cacheKey<BrokerAccount>()('primaryBroker');

export const navInsDataKey = cacheKey<NavInsData>()('Nav', 'InsData');

export const indexContractExpirationsKey = cacheKey<ContractExpirations>()('indexContractExpirations');

/** Points that are not yet in the history database. `day` is a UTC day, YYYY-MM-DD. */
export const mtmHistoryKey = (day: string, accountId: number) =>
  cacheKey<MtmPoint[]>()('mtm-history', day, accountId);

/** The points that went into the history database last. */
export const backupMtmHistoryKey = (day: string, accountId: number) =>
  cacheKey<MtmPoint[]>()('backup-mtm-history', day, accountId);

/** The samples of the whole day, at most one a minute. */
export const indexMetricsHistoryKey = (day: string, underlying: string) =>
  cacheKey<IndexMetricsSample[]>()('index-metrics-history', day, underlying);

/** Partial keys that match the entries of all days, for every account or every underlying. */
export const allMtmHistoryKey = ['mtm-history'] as const;
export const allIndexMetricsHistoryKey = ['index-metrics-history'] as const;

export const upsertProfileMutationKey = ['user', 'profile', 'upsert'] as const;

/** The user's broker accounts; null while nobody is signed in. */
export const brokerAccountsKey = cacheKey<{ data: BrokerAccount[] } | null>()('user', 'broker');

/** The session at the primary account's broker, as the XTS market data reads it. */
export const xtsMarketSessionKey = cacheKey<XtsMarketSession>()('auth', 'xts', 'token');

export interface PositionsStory {
  data: PositionsStoryRow[];
  /** Set where the primary hides overnight positions that `data` shows: orders for all accounts go by these rows. */
  ofToday?: PositionsStoryRow[];
  /** Day of the broker's last list while the market was open, '' before the first. On paper, day of the last build. */
  tradingDay?: string;
}

/** Everything that reads an account's positions reads this entry. The paper-trade account has the id -1. */
export const positionsStoryKey = (accountId: number) =>
  cacheKey<PositionsStory>()('positionsStory', accountId);
