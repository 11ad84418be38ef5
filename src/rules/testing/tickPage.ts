import { notifyManager, QueryClient } from '@tanstack/react-query';
import { type MarketTick, writeQuote } from '../../marketdata';
import { notePriceMove } from '../../marketdata/priceMoves';
import {
  type BrokerAccount,
  brokerAccountsKey,
  followClock,
  InstrumentIDs,
  positionsStoryKey,
  primaryBrokerKey,
} from '../../model';
import { writeSlTarget } from '../../orderupdates/positions/slTargetRecords';
import { followPrices, refreshFigures } from '../ticks/followPrices';
import { armEntries } from './armedEntries';
import { armPositionRules } from './armedPositionRules';
import { positionOf } from './positions';

export { applyDeploymentSettings } from '../../model';

const INSTRUMENTS = 5_000;
const POSITIONS = 200;
const BATCHES = 20;
const ROUNDS = 41;
const WARM_UP = 5;

type Prices = [id: number, price: number][];

const primary = { id: 1, brokerName: 'xts', brokerServer: '' } as BrokerAccount;

const isSold = (id: number) => id % 2 === 0;

const openCache = (): QueryClient => {
  const cache = new QueryClient({ defaultOptions: { queries: { gcTime: Number.POSITIVE_INFINITY } } });
  cache.setQueryData(primaryBrokerKey, primary);
  cache.setQueryData(brokerAccountsKey, { data: [primary] });
  const rows = Array.from({ length: POSITIONS }, (_, place) =>
    positionOf(`NIFTY 29DEC2026 CE ${place + 1}`, isSold(place + 1) ? -65 : 65),
  );
  cache.setQueryData(positionsStoryKey(primary.id), { data: rows });
  return cache;
};

/** Twenty moments of a market in which every price moves by one tick. */
const moments = (): Prices[] => {
  const prices = Array.from({ length: INSTRUMENTS }, () => 100);
  return Array.from({ length: BATCHES }, () =>
    prices.map((price, place) => {
      prices[place] = Number((price + (Math.random() < 0.5 ? 0.05 : -0.05)).toFixed(2));
      // The last one stands for the index, on whose ticks straddles and strangles are tested.
      return [place + 1 === INSTRUMENTS ? InstrumentIDs.NIFTY! : place + 1, prices[place]!];
    }),
  );
};

/** How many times longer the ticks of a market take with rules and quote cache than with the quote cache alone. */
export const compareTicks = (): number => {
  followClock({ time: Date.parse('2026-08-10T10:00+05:30'), at: Date.now(), rate: 1 });
  // The first trades of that day are over.
  Object.assign(performance, { now: () => -60_000 });
  notePriceMove();
  Reflect.deleteProperty(performance, 'now');
  const watched = openCache();
  const page = {
    cache: watched,
    settings: {},
    primary,
    orderQuantity: 65,
    buy: fail,
    sell: fail,
    placeLegs: fail,
    fetchQuote: fail,
  };
  const passPositionRules = armPositionRules(page);
  const runEntryEngines = armEntries(watched);
  const ours = (prices: Prices) => {
    const ticks: MarketTick[] = [];
    for (const [id, price] of prices) {
      if (writeQuote(watched, id, price)) ticks.push({ ExchangeInstrumentID: id, LastTradedPrice: price });
    }
    followPrices(ticks, page);
    passPositionRules();
    refreshFigures(watched);
    runEntryEngines();
  };
  const unwatched = openCache();
  const bare = (prices: Prices) => {
    for (const [id, price] of prices) writeQuote(unwatched, id, price);
  };

  const ratios: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    for (let id = 1; id <= POSITIONS; id++) {
      writeSlTarget(watched, 'sl', id, { value: isSold(id) ? 150 : 50, trailing: true });
    }
    const day = moments();
    // Whoever comes second finds a warmer machine, so they take turns.
    const isFirst = round % 2 === 0;
    const first = timeOf(isFirst ? ours : bare, day);
    const second = timeOf(isFirst ? bare : ours, day);
    if (round >= 0) ratios.push(isFirst ? first / second : second / first);
  }
  return ratios.sort((one, other) => one - other)[Math.floor(ROUNDS / 2)]!;
};

const timeOf = (take: (prices: Prices) => void, day: Prices[]): number => {
  const start = performance.now();
  for (const prices of day) notifyManager.batch(() => take(prices));
  return performance.now() - start;
};

const fail = () => {
  throw new Error('No level is reached.');
};
