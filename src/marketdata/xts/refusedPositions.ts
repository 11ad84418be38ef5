import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { chunkArray, MAX_CHUNK_SIZE, type PositionsStoryRow, streamAccountLabel, within } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { createStandingNotice } from '../line/standingNotice';
import { isMarketOpen } from '../priceMoves';
import { useInstrumentTokenStoreContext } from '../tokenStore';
import { heldRows } from '../unsentQuotes';
import { refOfInstrument } from './instrumentRefs';
import { fetchQuotes } from './quotes';
import { useXtsMarketAccess } from './session';

const ASK_EVERY_MS = 1000;
/** How long the next request waits for the answer to the last one. */
const PATIENCE_MS = 5000;
const SILENCE_MS = 15_000;

const idOf = ({ marketFeedId }: PositionsStoryRow): number => Number(marketFeedId);

/**
 * Asks for the prices of held options for which the session has no room. The feed does not send them, and while their
 * prices stand still, neither their own stop losses nor those of the MTM act.
 */
export const useRefusedPositions = (): void => {
  const cache = useQueryClient();
  const access = useXtsMarketAccess();
  const { primaryBroker } = useInstrumentStoreContext();
  const { current } = useInstrumentTokenStoreContext();

  const refusedRows = useEffectEvent((): PositionsStoryRow[] => {
    const refused = new Set(access.token ? current().refused.map(Number) : []);
    if (refused.size === 0) return [];
    const rows = heldRows(cache).filter((row) => refused.has(idOf(row)));
    return [...new Map(rows.map((row) => [idOf(row), row])).values()];
  });
  const quote = useEffectEvent((rows: PositionsStoryRow[]) =>
    fetchQuotes(
      access,
      rows.map((row) => refOfInstrument(idOf(row), row.instrument)),
      cache,
    ),
  );
  const label = useEffectEvent(() => streamAccountLabel(primaryBroker));

  useEffect(() => {
    const notice = createStandingNotice();
    /** By option: when its price was answered last. */
    let answeredAt = new Map<number, number>();
    let isAsking = false;

    const ask = async (rows: PositionsStoryRow[]) => {
      for (const { ExchangeInstrumentID: id } of await quote(rows))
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
      if (isAsking || rows.length === 0) return;
      isAsking = true;
      const answers = Promise.allSettled(chunkArray(rows, MAX_CHUNK_SIZE).map(ask));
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
