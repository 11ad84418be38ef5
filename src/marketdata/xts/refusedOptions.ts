import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import {
  chunkArray,
  InstrumentIDs,
  InstrumentIntervals,
  MAX_CHUNK_SIZE,
  now,
  type PositionsStoryRow,
  streamAccountLabel,
  within,
} from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { atmValuesKey, quoteKey } from '../keys';
import { createStandingNotice } from '../line/standingNotice';
import { nearestStrike } from '../nearestStrike';
import { isMarketOpen } from '../priceMoves';
import { readQuote } from '../quotes';
import type { XtsInstrumentRef } from '../records';
import { sentInstruments, useInstrumentTokenStoreContext } from '../tokenStore';
import { forgetUnsent, heldRows } from '../unsentQuotes';
import { mergeRefs, refOfInstrument } from './instrumentRefs';
import { ASKED_PRICE_LIFE, fetchQuotes } from './quotes';
import { useXtsMarketAccess } from './session';

const ASK_EVERY_MS = 1000;
/** How long the next request waits for the answer to the last one. */
const PATIENCE_MS = 5000;
const SILENCE_MS = 15_000;

const idOf = ({ marketFeedId }: PositionsStoryRow): number => Number(marketFeedId);

/**
 * Asks for the prices of options for which the session has no room, if they are held or lie at an ATM strike. The feed
 * does not send them, and while their prices stand still, neither their own stop losses nor those of the MTM or of the
 * ATM straddle act.
 */
export const useRefusedOptions = (): void => {
  const cache = useQueryClient();
  const access = useXtsMarketAccess();
  const { primaryBroker, instrumentName, atmPrice, strikePriceMapper } = useInstrumentStoreContext();
  const { current } = useInstrumentTokenStoreContext();

  const refusedIds = useEffectEvent(() => new Set(access.token ? current().refused.map(Number) : []));
  const refusedRows = useEffectEvent((): PositionsStoryRow[] => {
    const refused = refusedIds();
    const rows = refused.size > 0 ? heldRows(cache).filter((row) => refused.has(idOf(row))) : [];
    return [...new Map(rows.map((row) => [idOf(row), row])).values()];
  });
  /** What the straddles and synthetic futures of the selected contract and of every index are made of. */
  const refusedAtmLegs = useEffectEvent((): XtsInstrumentRef[] => {
    const refused = refusedIds();
    // The ATM strike itself is found by the prices at the strike nearest the index.
    const spot = readQuote(cache, InstrumentIDs[instrumentName] ?? 0) ?? 0;
    const selected = [nearestStrike(spot, InstrumentIntervals[instrumentName]), atmPrice]
      .flatMap((strike) => [`${strike}CE`, `${strike}PE`])
      .map((option) => refOfInstrument(Number(strikePriceMapper.get(option)), instrumentName));
    const ofIndices = Object.entries(cache.getQueryData(atmValuesKey) ?? {}).flatMap(([index, entry]) =>
      [
        entry?.ceInitialInstrumentId,
        entry?.peInitialInstrumentId,
        entry?.ceInstrumentId,
        entry?.peInstrumentId,
      ].map((id) => refOfInstrument(Number(id), index)),
    );
    return [...selected, ...ofIndices].filter(({ exchangeInstrumentID: id }) => refused.has(id));
  });
  /** While the market is closed, a price that is known stands still. */
  const mayHaveMoved = useEffectEvent(
    ({ exchangeInstrumentID: id }: XtsInstrumentRef) => isMarketOpen() || readQuote(cache, id) === undefined,
  );
  const quote = useEffectEvent((instruments: XtsInstrumentRef[]) => fetchQuotes(access, instruments, cache));
  /** Forgets what neither comes nor is asked for. A rule may just have asked for a price, and still need it. */
  const forgetAllBut = useEffectEvent((asked: number[]) => {
    const isLeft = (id: number) =>
      !asked.includes(id) &&
      now() - (cache.getQueryState(quoteKey(id))?.dataUpdatedAt ?? 0) > ASKED_PRICE_LIFE;
    forgetUnsent(cache, sentInstruments(current()), [...refusedIds()].filter(isLeft));
  });
  const label = useEffectEvent(() => streamAccountLabel(primaryBroker));

  useEffect(() => {
    const notice = createStandingNotice();
    /** By option: when its price was answered last. */
    let answeredAt = new Map<number, number>();
    let isAsking = false;

    const ask = async (instruments: XtsInstrumentRef[]) => {
      for (const { ExchangeInstrumentID: id } of await quote(instruments))
        if (answeredAt.has(Number(id))) answeredAt.set(Number(id), performance.now());
    };
    const look = async () => {
      const rows = refusedRows();
      const present = performance.now();
      answeredAt = new Map(rows.map((row) => [idOf(row), answeredAt.get(idOf(row)) ?? present]));
      const silent = rows.filter((row) => present - answeredAt.get(idOf(row))! >= SILENCE_MS);
      const names = silent.map(({ tradingSymbol }) => tradingSymbol).join(', ');
      if (names && isMarketOpen())
        notice.show(`no price of ${names}, stop losses cannot act. Press (Ctrl + R)`, label());
      else notice.takeDown();
      const held = rows.map((row) => refOfInstrument(idOf(row), row.instrument));
      const instruments = mergeRefs(held, refusedAtmLegs());
      const ids = instruments.map(({ exchangeInstrumentID: id }) => id);
      forgetAllBut(ids);
      if (isAsking || ids.length === 0) return;
      isAsking = true;
      // A server that does not know one of the options refuses the whole request, and what is held must not lie in it.
      const atmLegs = instruments.slice(held.length).filter((leg) => mayHaveMoved(leg));
      const requests = [instruments.slice(0, held.length), atmLegs];
      const answers = Promise.allSettled(
        requests.flatMap((options) => chunkArray(options, MAX_CHUNK_SIZE)).map(ask),
      );
      // If an answer stays away, the notice tells the trader.
      await within(PATIENCE_MS, answers).catch(() => {});
      isAsking = false;
    };
    const timer = setInterval(look, ASK_EVERY_MS);
    return () => {
      clearInterval(timer);
      notice.takeDown();
    };
  }, []);
};
