import { type QueryClient, useMutation, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useRef } from 'react';
import { catchErrors, isRefusal } from '../../gateway';
import { chunkArray, MAX_CHUNK_SIZE } from '../../model';
import { useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import { subscribeContractsMutationKey, subscribeMutationKey, xtsMarketLoginKey } from '../keys';
import type { InstrumentId, InstrumentToSubscribe, XtsInstrumentRef, XtsSubscriptionReply } from '../records';
import { useInstrumentTokenStoreContext } from '../tokenStore';
import { mergeRefs, refOfSymbol, refsOfSelected } from './instrumentRefs';
import { useSubscribedInstrumentQuotes } from './quotes';
import { useXtsAuth, useXtsMarketAccess } from './session';
import { subscribeWhileWanted } from './subscribeWhileWanted';

/** Whether the token belongs to the present market session, and the page still uses that session. */
const isInUse = (cache: QueryClient, token: string): boolean =>
  cache.getQueryData(xtsMarketLoginKey)?.data.result?.token === token &&
  Boolean(cache.getQueryCache().find({ queryKey: xtsMarketLoginKey })?.getObserversCount());

const descriptionOf = (failure: unknown) => String(catchErrors(failure).errorData?.description ?? '');
const isSubscribed = (failure: unknown) => descriptionOf(failure).includes('Instrument Already Subscribed');

/** Subscribes as many instruments as fit into one request, remembers them for the next connection and quotes them. */
const useSubscribe = () => {
  const cache = useQueryClient();
  const { token, marketUrl } = useXtsMarketAccess();
  const { setReSubscribe, setRefused, setAccepted, current } = useInstrumentTokenStoreContext();
  const { mutate: fetchQuotes } = useSubscribedInstrumentQuotes();

  const subscribeOptionContracts = useCallback(
    async (instruments: XtsInstrumentRef[]): Promise<{ data: XtsSubscriptionReply }> => {
      setReSubscribe((known) => mergeRefs(known, instruments));
      const stillWanted = (asked: XtsInstrumentRef[]) => {
        const wanted = new Set(isInUse(cache, token) ? current().reSubscribe.map(idOf) : []);
        return asked.filter((instrument) => wanted.has(idOf(instrument)));
      };
      const ids: InstrumentId[] = instruments.map(idOf);
      /** A late answer of an ended session says nothing about what the present one has room for. */
      const noteRefused: typeof setRefused = (next) => {
        if (isInUse(cache, token)) setRefused(next);
      };
      const areSent = () => {
        noteRefused((known) => (known.length > 0 ? known.filter((id) => !ids.includes(id)) : known));
        if (isInUse(cache, token)) setAccepted((known) => [...new Set([...known, ...ids])]);
        fetchQuotes(instruments);
      };
      try {
        const reply = await subscribeWhileWanted({ token, marketUrl }, instruments, stillWanted);
        areSent();
        return reply;
      } catch (failure) {
        // Quoted all the same: the prices may have moved before the connection was there to bring them.
        if (isSubscribed(failure)) areSent();
        else if (isRefusal(failure)) noteRefused((known) => [...new Set([...known, ...ids])]);
        throw failure;
      }
    },
    [cache, token, marketUrl, setReSubscribe, setRefused, setAccepted, current, fetchQuotes],
  );

  /** Fails with the first request that fails; the others go on all the same. */
  const subscribeInstrumentsMultiple = useCallback(
    async (instruments: XtsInstrumentRef[]): Promise<true> => {
      await Promise.all(chunkArray(instruments, MAX_CHUNK_SIZE).map(subscribeOptionContracts));
      return true;
    },
    [subscribeOptionContracts],
  );
  return { subscribeOptionContracts, subscribeInstrumentsMultiple };
};

export const useSingleSubscribeInstrument = () => {
  const { subscribeInstrumentsMultiple } = useSubscribe();
  return useMutation({
    mutationKey: subscribeMutationKey,
    mutationFn: (instrument: InstrumentToSubscribe) =>
      subscribeInstrumentsMultiple([refOfSymbol(instrument)]),
    retry: false,
  });
};

type SubscriptionRequest =
  | { instruments: InstrumentToSubscribe[]; isTradingSymbol: true }
  | { instruments: XtsInstrumentRef[]; isTradingSymbol: false };

export const useSubscribeInstrumentMultiple = () => {
  const { subscribeInstrumentsMultiple } = useSubscribe();
  return useMutation({
    mutationKey: subscribeMutationKey,
    mutationFn: ({ instruments, isTradingSymbol }: SubscriptionRequest) =>
      subscribeInstrumentsMultiple(isTradingSymbol ? instruments.map(refOfSymbol) : instruments),
    retry: false,
  });
};

/** Keeps one instrument of the selected underlying subscribed; its index brings all indices and shares along. */
export const useSubscribeInstrument = (instrumentId: number | undefined) => {
  const { instrumentName } = useInstrumentStoreContext();
  const { data: login } = useXtsAuth();
  const { token, marketUrl } = useXtsMarketAccess();
  const { subscribeInstrumentsMultiple } = useSubscribe();
  const { mutate, data, status } = useMutation({
    mutationKey: subscribeMutationKey,
    mutationFn: subscribeInstrumentsMultiple,
    retry: false,
  });

  useEffect(() => {
    if (login && token && marketUrl && instrumentId && instrumentName)
      mutate(refsOfSelected(instrumentId, instrumentName));
  }, [login, token, marketUrl, instrumentId, instrumentName, mutate]);

  return { subscribeInstrumentData: data, subscriptionStatus: status };
};

/**
 * Keeps a list subscribed that fits into one request. The list is sent again when its length changes, or when it brings
 * an instrument that this session has not asked for yet. Otherwise it is left alone, because a session without room
 * would be asked again and again.
 */
export const useSubscribeOptionContracts = (
  instruments: XtsInstrumentRef[],
  enabled: boolean,
  isPosition: boolean,
) => {
  const cache = useQueryClient();
  const { token, marketUrl } = useXtsMarketAccess();
  const { setPositionInstruments, setSubScribedInstruments } = useInstrumentTokenStoreContext();
  const { subscribeOptionContracts } = useSubscribe();
  const setAccepted = isPosition ? setPositionInstruments : setSubScribedInstruments;

  /** An answer that comes after another login says nothing about the session that has begun meanwhile. */
  const isOutdated = (request: { token: string }) =>
    request.token !== cache.getQueryData(xtsMarketLoginKey)?.data.result?.token;
  const accept = (ids: number[]) => setAccepted((known) => [...new Set([...known, ...ids])]);
  const forgetAll = () => {
    setPositionInstruments([]);
    setSubScribedInstruments([]);
  };

  const { mutate, data, status } = useMutation({
    mutationKey: subscribeContractsMutationKey(instruments.map(idOf)),
    mutationFn: (request: { instruments: XtsInstrumentRef[]; token: string }) =>
      subscribeOptionContracts(request.instruments),
    retry: false,
    onSuccess: ({ data: { result } }, request) => {
      if (isOutdated(request)) return;
      accept((result?.quotesList?.length ? result.quotesList : request.instruments).map(idOf));
      if (Number(result?.Remaining_Subscription_Count ?? 1) <= 0) forgetAll();
    },
    onError: (failure, request) => {
      if (isOutdated(request)) return;
      if (descriptionOf(failure).includes('Exceeded Instrument Subscription Limit')) forgetAll();
      else if (isSubscribed(failure)) accept(request.instruments.map(idOf));
    },
  });

  const asked = useRef<{ session: string; count: number; ids: Set<number> }>(undefined);
  const ids = instruments.map(idOf).join();
  // The ids stand for the list, which is new at every drawing.
  useWhenChanged([token, marketUrl, enabled, ids], () => {
    if (!token || !marketUrl || !enabled || instruments.length === 0) {
      asked.current = undefined;
      return;
    }
    const session = `${marketUrl} ${token}`;
    const before = asked.current?.session === session ? asked.current : undefined;
    const isAsked = instruments.every((instrument) => before?.ids.has(idOf(instrument)));
    if (isAsked && before?.count === instruments.length) return;
    asked.current = {
      session,
      count: instruments.length,
      ids: new Set([...(before?.ids ?? []), ...instruments.map(idOf)]),
    };
    mutate({ instruments, token });
  });

  return { subscribeInstrumentData: data, subscriptionStatus: status };
};

const idOf = ({ exchangeInstrumentID }: { exchangeInstrumentID: number }) => exchangeInstrumentID;
