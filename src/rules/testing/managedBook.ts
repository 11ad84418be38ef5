import { vi } from 'vitest';
import type { FlowResult, OrderLeg } from '../../execution';
import type { CustomBuyInput, CustomSellInput, LegsInput } from '../../execution/page';
import { writeQuote } from '../../marketdata';
import {
  applyDeploymentSettings,
  type BrokersAlias,
  type DeploymentSettings,
  type InstrumentId,
  indexContractExpirationsKey,
  navInsDataKey,
  type PositionsStoryRow,
  positionsStoryKey,
  type UserSettings,
} from '../../model';
import { clearAllLocalStorageData, createQueryCache } from '../../model/page';
import { readDescriptions } from '../descriptions';
import { followPrices } from '../ticks/followPrices';
import { positionOf } from './positions';

const EXPIRY = '2026-12-29T14:30:00';

/** A call goes by its strike, a put by the number after that. */
export const idOf = (option: string): number =>
  Number(option.split(' ').at(-1)) + (option.includes('PE') ? 1 : 0);

/** A position in "CE 24000" of the selected contract. */
export const held = (option: string, netQuantity: number, expiry = '29DEC2026'): PositionsStoryRow => {
  const [type, strike] = option.split(' ');
  const away = (steps: number) =>
    `NIFTY ${expiry} ${type} ${Number(strike) + (type === 'CE' ? 50 : -50) * steps}`;
  return positionOf(`NIFTY ${expiry} ${option}`, netQuantity, {
    instrumentId: idOf(option),
    moveAwayTradingSymbol: away(1),
    closeAwayTradingSymbol: away(-1),
  });
};

/** "exit BUY 65 CE 24000", with the expiry where it is not the selected one. */
export const legText = ({ isExit, action, netQuantity, tradingSymbol }: OrderLeg) =>
  `${isExit ? 'exit ' : ''}${action} ${Math.abs(netQuantity)} ${tradingSymbol.replace(/NIFTY (29DEC2026 )?/, '')}`;

/** A page with NIFTY selected at 24000, whose orders are written down and go nowhere. */
export const openManagedBook = (brokerName: BrokersAlias = 'xts', settings: UserSettings = {}) => {
  applyDeploymentSettings({ model: { storeHashKey: 'test' } } as DeploymentSettings);
  clearAllLocalStorageData();
  const cache = createQueryCache();
  cache.setQueryData(navInsDataKey, { instrumentName: 'NIFTY', instrumentExpiry: EXPIRY, atmPrice: 24_000 });
  cache.setQueryData(indexContractExpirationsKey, {
    NIFTY: [{ expiry: EXPIRY, LotSize: 65, FreezeQty: 1800 }],
  });
  const sent: string[] = [];
  const answer = vi.fn(async (): Promise<FlowResult> => 'successful');
  const alone = (action: 'BUY' | 'SELL', netQuantity: number, order: CustomBuyInput | CustomSellInput) => {
    const leg = legText({ ...order, tradingSymbol: order.tradingSymbol!, action, netQuantity });
    sent.push(order.priceRule ? `${leg} (${order.priceRule.code} ${order.priceRule.strike})` : leg);
    return answer();
  };
  const page = {
    cache,
    settings,
    primary: { id: 1, brokerServer: '', brokerName },
    orderQuantity: 65,
    buy: (order: CustomBuyInput) => alone('BUY', order.exitQty, order),
    sell: (order: CustomSellInput) => alone('SELL', order.orderQuantity, order),
    placeLegs: ({ orders = [], isRoll }: LegsInput) => {
      sent.push(`${isRoll ? 'roll: ' : ''}${orders.map(legText).join(', ')}`);
      return answer();
    },
    fetchQuote: vi.fn(async (_id: number): Promise<unknown> => undefined),
  };
  return {
    cache,
    page,
    sent,
    answer,
    hold: (...data: PositionsStoryRow[]) => cache.setQueryData(positionsStoryKey(1), { data })!.data,
    quote: (prices: Record<string, number>) => {
      for (const [option, price] of Object.entries(prices)) writeQuote(cache, idOf(option), price);
    },
    tick: (id: InstrumentId, price: number) => {
      writeQuote(cache, id, price);
      followPrices([{ ExchangeInstrumentID: id, LastTradedPrice: price }], page);
    },
    lines: () => readDescriptions(cache).map(({ desc }) => desc),
  };
};

export type ManagedBook = ReturnType<typeof openManagedBook>;

/** Lets answers and searches that wait for nothing come to their end. */
export const settle = () => new Promise((resolve) => setTimeout(resolve));
