import { notifyManager, QueryClient } from '@tanstack/react-query';
import { userSettingsKey } from '../../app';
import { brokerAccountsKey } from '../../execution';
import type { BrokerAccount } from '../../gateway';
import { type MarketTick, writeQuote } from '../../marketdata';
import { indexContractExpirationsKey, navInsDataKey, primaryBrokerKey } from '../../model';
import { type PositionsStoryRow, positionsStoryKey } from '../../orderupdates';
import { writeSlTarget } from '../slTargetRecords';
import { followPrices, refreshFigures } from '../ticks/followPrices';

export { applyDeploymentSettings } from '../../model';

const INSTRUMENTS = 5_000;
const POSITIONS = 200;
const BATCHES = 20;
const ROUNDS = 12;

const primary = { id: 1, brokerName: 'xts', brokerServer: '' } as BrokerAccount;

/** A sold option of NIFTY for every third position, a bought one for the others. */
const rowOf = (id: number): PositionsStoryRow =>
  ({
    instrument: 'NIFTY',
    expiry: '29DEC2026',
    derivativeType: id % 2 ? 'CE' : 'PE',
    strikePrice: String(id),
    tradingSymbol: `NIFTY 29DEC2026 ${id % 2 ? 'CE' : 'PE'} ${id}`,
    instrumentId: id,
    marketFeedId: id,
    netQuantity: id % 3 ? 65 : -65,
    closedBuyQuantity: id % 3 ? 65 : 0,
    closedSellQuantity: id % 3 ? 0 : 65,
    avgBuyPrice: 100,
    avgSellPrice: 100,
    realizedMtm: 0,
  }) as PositionsStoryRow;

const openPage = () => {
  const cache = new QueryClient({ defaultOptions: { queries: { gcTime: Number.POSITIVE_INFINITY } } });
  cache.setQueryData(userSettingsKey, {});
  cache.setQueryData(primaryBrokerKey, primary);
  cache.setQueryData(brokerAccountsKey, { data: [primary] });
  cache.setQueryData(navInsDataKey, { atmPrice: null, instrumentExpiry: null, instrumentName: 'NIFTY' });
  cache.setQueryData(indexContractExpirationsKey, {
    NIFTY: [{ expiry: '2026-12-29T14:30:00', LotSize: 65, FreezeQty: 1800 }],
  });
  const rows = Array.from({ length: POSITIONS }, (_, place) => rowOf(place + 1));
  cache.setQueryData(positionsStoryKey(primary.id), { data: rows });
  return cache;
};

/** Every price moves a little with every batch. */
const batches = () => {
  const prices = Array.from({ length: INSTRUMENTS }, () => 100);
  return Array.from({ length: BATCHES }, () =>
    prices.map((price, place): [id: number, price: number] => {
      prices[place] = Number((price + (Math.random() < 0.5 ? 0.05 : -0.05)).toFixed(2));
      return [place + 1, prices[place]!];
    }),
  );
};

/** Time that the rules and the quote cache need for the ticks of a market, over that of the quote cache alone. */
export const compareTicks = (): number => {
  const ratios: number[] = [];
  for (let round = -2; round < ROUNDS; round++) {
    const cache = openPage();
    const page = { cache, primary, orderQuantity: 65, buy: fail, sell: fail };
    for (let id = 1; id <= POSITIONS; id++) {
      writeSlTarget(cache, 'sl', id, { value: id % 3 ? '50.00' : '150.00', trailing: true, isManual: true });
    }
    const ours = (prices: [number, number][]) =>
      notifyManager.batch(() => {
        const ticks: MarketTick[] = [];
        for (const [id, price] of prices) {
          if (writeQuote(cache, id, price)) ticks.push({ ExchangeInstrumentID: id, LastTradedPrice: price });
        }
        followPrices(ticks, page);
        refreshFigures(cache);
      });
    const other = openPage();
    const bare = (prices: [number, number][]) =>
      notifyManager.batch(() => {
        for (const [id, price] of prices) writeQuote(other, id, price);
      });
    for (const [place, prices] of batches().entries()) {
      // Whoever comes second finds a warmer machine, so they take turns.
      const isFirst = place % 2 === 0;
      const first = timeOf(() => (isFirst ? ours : bare)(prices));
      const second = timeOf(() => (isFirst ? bare : ours)(prices));
      if (round >= 0) ratios.push(isFirst ? first / second : second / first);
    }
  }
  return ratios.sort((one, other) => one - other)[Math.floor(ratios.length / 2)]!;
};

const timeOf = (run: () => void): number => {
  const start = performance.now();
  run();
  return performance.now() - start;
};

const fail = () => {
  throw new Error('No level is reached.');
};
