import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import { isRefusal } from '../../gateway';
import {
  type BrokerAccount,
  BrokersAlias,
  type InstrumentId,
  within,
  xtsMarketSessionKey,
} from '../../model';
import { useCacheEntry, useInstrumentStoreContext } from '../../model/page';
import { subscriptionLimitKey, xtsMarketLoginKey } from '../keys';
import { createPatience } from '../line/patience';
import type { XtsMarketLoginReply } from '../records';
import { useInstrumentTokenStoreContext } from '../tokenStore';
import { heldInstruments } from '../unsentQuotes';
import { loginAtXts, type XtsMarketAccess } from './marketApi';

const SESSION_FRESH_FOR = 3_600_000;
const LOGIN_AGAIN_MS = 5000;
const patiently = createPatience();

/**
 * The market session of an XTS primary account. It has nothing to do with the tokens of the broker login, and
 * every login at the server opens a new one, in which nothing is subscribed yet.
 */
export const useXtsAuth = () => {
  const cache = useQueryClient();
  const { primaryBroker, setCustomStrikePriceMapper } = useInstrumentStoreContext();
  const { setSubScribedInstruments, setPositionInstruments, setReSubscribe, setAccepted } =
    useInstrumentTokenStoreContext();

  return useQuery({
    queryKey: xtsMarketLoginKey,
    queryFn: ({ signal }) =>
      loginXtsMarketApi(primaryBroker, () => {
        // A later login has taken over, and what is subscribed by now belongs to its session.
        if (signal.aborted) return;
        setSubScribedInstruments([]);
        setPositionInstruments([]);
        setReSubscribe([]);
        setAccepted([]);
        setCustomStrikePriceMapper((strikes) => strikesOf(strikes, heldInstruments(cache)));
      }),
    enabled: isXtsMarketAccount(primaryBroker),
    // Without a session there are no prices, and no stop loss acts. Refused keys will not be accepted later.
    retry: (_count, failure) => !isRefusal(failure),
    retryDelay: LOGIN_AGAIN_MS,
    staleTime: SESSION_FRESH_FOR,
    // Hiding the window counts as a change of focus, too.
    refetchOnWindowFocus: () => !document.hidden,
    // An equal reply is a new session all the same, and everyone who follows it has to begin anew.
    structuralSharing: false,
  });
};

/** Gives the function that opens a new session. For an account that cannot have one it does nothing. */
export const useLoginAgain = (): (() => Promise<void>) => {
  const cache = useQueryClient();
  return useCallback(() => cache.refetchQueries({ queryKey: xtsMarketLoginKey, exact: true }), [cache]);
};

/** Keeps the strikes of options that some account holds: they need prices whatever contract is shown. */
const strikesOf = (strikes: ReadonlyMap<string, InstrumentId>, held: InstrumentId[]) =>
  new Map([...strikes].filter(([, id]) => held.includes(id)));

/** What an account needs for a market session, with the names in its form. */
const marketKeys = {
  MarketUrl: 'Market API Url',
  MarketApiKey: 'Market Api Key',
  MarketSecretKey: 'Market Secret Key',
} as const;

export const missingMarketKeys = (account: BrokerAccount): string[] =>
  (Object.keys(marketKeys) as (keyof typeof marketKeys)[])
    .filter((name) => !account[name])
    .map((name) => marketKeys[name]);

const isXtsMarketAccount = (account: BrokerAccount): boolean =>
  account.brokerName === BrokersAlias.XTS && missingMarketKeys(account).length === 0;

const loginXtsMarketApi = async (
  { MarketUrl = '', MarketApiKey = '', MarketSecretKey = '' }: BrokerAccount,
  forgetSubscriptions: () => void,
): Promise<{ data: XtsMarketLoginReply }> => {
  const reply = await patiently((limit) =>
    within(limit, loginAtXts(MarketUrl, MarketApiKey, MarketSecretKey)),
  );
  if (!reply.data.result?.token) throw new Error('The XTS server has answered without a session.');
  forgetSubscriptions();
  return reply;
};

/** Both texts are empty until they are known. */
export const useXtsMarketAccess = (): XtsMarketAccess => {
  const { data: login } = useXtsAuth();
  const { primaryBroker } = useInstrumentStoreContext();
  return { token: login?.data.result?.token ?? '', marketUrl: primaryBroker.MarketUrl ?? '' };
};

/** The notice that the account is about to run out of subscriptions. Absent once the user has put it away. */
export const useXtsSubscribeLimit = () => useCacheEntry(subscriptionLimitKey);

/** The session that came with the primary account, as the account list gave it. */
export const useXtsAuthToken = () => useCacheEntry(xtsMarketSessionKey);
