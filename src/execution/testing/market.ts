import type { BrokerAccount, InstrumentId, PositionsStoryRow, UserSettings } from '../../model';
import { primaryOf } from '../../model/stores/instrumentSelection';
import type { OrderSnapshot } from '../placement/decide/snapshot';
import type { ListOf } from '../placement/send/buildRequest';
import type { OrderBook } from '../placement/underway/accountOrders';
import type { OrderTicket } from '../records';

/** NIFTY stands at 24500; its lot is 65, an order takes at most 1755. */
export const CALL = 'NIFTY 29DEC2026 CE 24500';
export const CALL_ID = 40_500;

export const ticketOf = (fields: Partial<OrderTicket> = {}): OrderTicket => ({
  queryClient: undefined as never,
  instrumentID: CALL_ID,
  orderQuantity: 65,
  orderSide: 'BUY',
  tradingSymbol: CALL,
  ...fields,
});

export const accountOf = (id: number, fields: Partial<BrokerAccount> = {}): BrokerAccount => ({
  id,
  brokerServer: 'XTS-Other',
  brokerName: 'xts',
  interactiveUserId: `user${id}`,
  copyTradeStatus: 1,
  multiplier: 1,
  token: { interactive_token: 'token' },
  ...fields,
});

export const primaryAccount = (fields: Partial<BrokerAccount> = {}) =>
  accountOf(1, { role: 'primary', ...fields });

/** An account's order book of a day without orders. */
export const emptyBook: OrderBook = {
  readOpen: async () => [],
  open: () => [],
  waiting: () => [],
  ofToday: () => [],
  unfilledOf: () => undefined,
  sellsAgain: () => true,
  withdraw: async () => {},
};

export interface MarketState {
  settings?: UserSettings;
  accounts?: BrokerAccount[];
  stopped?: Record<number, boolean>;
  /** Ids of the stopped accounts whose safe exit does not run. */
  waiting?: number[];
  atmStrike?: number;
  /** Net quantities by account and symbol. */
  positions?: Record<number, Record<string, number>>;
  /** Units on their way by account, of every option: bought above 0, sold below. */
  onTheirWay?: Record<number, number>;
  /** Units of exits that wait at the broker, in the same way. */
  resting?: Record<number, number>;
  /** Whether the exits that wait are stop orders. */
  areStops?: boolean;
  quotes?: Record<InstrumentId, number>;
  lotSize?: number;
  freezeQuantity?: number;
}

export const marketOf = ({
  settings = {},
  accounts = [primaryAccount()],
  stopped = {},
  waiting = [],
  atmStrike = 24_500,
  positions = {},
  onTheirWay = {},
  resting = {},
  areStops = false,
  quotes = { [CALL_ID]: 100 },
  lotSize = 65,
  freezeQuantity = 1800,
}: MarketState = {}): OrderSnapshot => ({
  settings,
  isPaperMode: settings.isPaperMode === 1,
  accounts,
  primary: primaryOf(accounts),
  feedBroker: primaryOf(accounts)?.brokerName,
  stopped,
  waitsForUser: (accountId) => waiting.includes(accountId),
  contracts: { NIFTY: [{ expiry: '2026-12-29T14:30:00', LotSize: lotSize, FreezeQty: freezeQuantity }] },
  atmStrike: () => atmStrike,
  positions: (accountId) =>
    Object.entries(positions[accountId] ?? {}).map(
      ([tradingSymbol, netQuantity]) => ({ tradingSymbol, netQuantity }) as PositionsStoryRow,
    ),
  shown: (accountId, tradingSymbol) => positions[accountId]?.[tradingSymbol] ?? 0,
  hasStory: (accountId) => accountId in positions,
  isUnlisted: () => false,
  onItsWay: (accountId, _, side) => Math.max(0, (onTheirWay[accountId] ?? 0) * (side === 'BUY' ? 1 : -1)),
  outsideOnItsWay: () => 0,
  entriesOnItsWay: () => 0,
  tradedOnItsWay: () => 0,
  waiting: () => 0,
  resting: (accountId, _, side) => Math.max(0, (resting[accountId] ?? 0) * (side === 'BUY' ? 1 : -1)),
  hasExitFailed: () => false,
  unsent: () => 0,
  unwanted: () => 0,
  owed: () => 0,
  owedOnLastPage: () => false,
  unpaidSince: () => undefined,
  restingStops: (accountId) => (areStops ? Math.abs(resting[accountId] ?? 0) : 0),
  quote: (id) => quotes[id] ?? 0,
  toWholeLots: (quantity, lot) => Math.max(Math.floor(quantity / lot), 1) * lot,
});

/** Every broker lists every option: NIFTY's call of 24500 is 40500 at XTS and "Kotak 40500" at Kotak. */
export const everyList: ListOf = (broker) => ({
  bySymbol: (symbol) => symbol,
  byId: () => undefined,
  idOf: (symbol) => {
    const id = Number(String(symbol).split(' ')[3]) + 16_000;
    return broker === 'xts' ? id : `${broker} ${id}`;
  },
  brokerSymbolOf: (symbol) => `<${symbol}>`,
});
