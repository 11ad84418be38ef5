import type { QueryClient } from '@tanstack/react-query';
import type { LogContext, OrderRequest } from '../gateway';
import type { BrokersAlias, InstrumentId, PriceRuleCode, Side, TradingSymbol } from '../model';
import type { BrokerAccount, PositionsStoryRow, ShownAccount } from '../model/records';

/** At which price an order may trade. */
type WishedType = 'Market' | 'Market Protection' | 'Limit' | 'SL';

/** An intent to trade one option, before it is priced, limited, multiplied and sliced. */
export interface OrderTicket {
  queryClient: QueryClient;
  /** The only account of a single order. */
  positionBroker?: BrokerAccount;
  /** Instrument id in the lists of `instrumentBroker`; 0 when unknown, a text at Upstox. */
  instrumentID: InstrumentId;
  /** Broker kind that `instrumentID` belongs to; the primary account's when absent. */
  instrumentBroker?: BrokersAlias;
  /** In units, for a multiplier of 1. */
  orderQuantity: number;
  orderSide: Side;
  /** Place on `positionBroker` alone, with multiplier 1. */
  isSingleOrder?: boolean;
  /** Copies an order of the primary, as its stream reports it, to the family accounts. */
  isThirdPartyOrder?: boolean;
  /** For such a copy: the program has not placed the primary's order itself. */
  isOutside?: boolean;
  /** For such a copy: the price at which the primary has traded, where its broker tells. */
  tradedAt?: number;
  /**
   * Such a copy, or an exit, comes late. The account may have been closed meanwhile, so it is not taken below its share
   * of what the primary holds by now.
   */
  isLate?: boolean;
  /**
   * For the copy of an exit that is owed: when the primary's order was decided, on the page's clock. An account that
   * has tried to pay since then copies only what it still owes.
   */
  owedSince?: number;
  /** The settings decide when absent. */
  orderType?: WishedType;
  /** Rupees for "Limit", the percentage for "Market Protection", the trigger for "SL". */
  limitPrice?: number;
  /** Paper order that this one replaces. */
  order_id?: number;
  /** Underlying, expiry (DDMONYYYY), CE or PE and strike, separated by single blanks. */
  tradingSymbol: string;
  /** What the log writes of the action behind the order. Nothing is decided by it. */
  logContext?: LogContext;
  /** An order tag to use unchanged. */
  orderUniqueIdentifier?: string;
  /** For the exit of a price rule: its tag names the rule, and the strike that is sold once the exit has filled. */
  priceRule?: { code: PriceRuleCode; strike: number };
  /** Hand back executors that the caller runs, in place of orders that are already on their way. */
  returnExecutors?: boolean;
  /** Belongs to a safe exit: neither the account's order stop nor the one-lot minimum holds it up. */
  isExitSecondary?: boolean;
  /**
   * The lots of the smallest of the legs that go out together, by underlying. An account that gets none of one leg gets
   * none of the others. All legs share one record.
   */
  smallestLegLots?: Readonly<Record<string, number>>;
  /** Marks a correction of a reconcile; `held` is the net quantity that its reading has found. */
  corrects?: { held: number };
  /** Meant to close or reduce a position: on each account it is cut to what is left to close. */
  isExit?: boolean;
  /**
   * Names a level's exit, which each account owes until it has closed its share. What the level opens has it as well.
   * `exitByLevel` gives the id.
   */
  exitId?: string;
  /** The exit has failed before, and a standing notice says so. */
  isRepeat?: boolean;
  /** For an exit: what it closes is opened again at another strike. */
  isPartOfRoll?: boolean;
  /** For an exit: meant to leave nothing of a position, or of a rule's leg, on any account that takes it. */
  isWhole?: boolean;
  /** For what a roll opens, and for a hedge: the units on an account to be matched, also where the share is less. */
  matchedOn?: (accountId: number) => number;
  /** The order covers a sale. Where a limit has cut the sale, the order is cut as well. */
  isHedge?: boolean;
  /** For an entry: the rule that opens a position by it. */
  rule?: string;
  /** The sale that a price rule's exit has announced by its tag. */
  isForeseen?: boolean;
  /** When the order was due, if it has waited for its placement, by a clock that also counts a sleep. */
  dueAt?: number;
}

/** Whoever places legs names their exit. The exits of a roll belong to what it opens, unless a level asked for it. */
export type ExitOwner =
  { isRoll: true; isLevel?: false; exitId?: undefined } | { exitId: string | undefined };

/**
 * What an action has come to: every leg gave an order and all went through; no order was taken and none is unclear;
 * or anything between.
 */
export type FlowResult = 'successful' | 'refused' | 'incomplete';

/** The broker's answer to one order. */
export interface OrderResult {
  result: { data: unknown };
  /** Broker kind whose form `result` has. */
  brokerAlias: BrokersAlias;
  /** When the answer came, in milliseconds since 1970. */
  arrivedAt: number;
}

/** One order of one account that has not been sent yet. */
export interface OrderExecutor {
  /** Account id; -1 for the paper account. */
  brokerId: number;
  brokerName: BrokersAlias;
  /** Sends the order. Resolves to null after a failure, which it has reported itself; never rejects. */
  execute: () => Promise<OrderResult | null>;
  /** For an order that is not sent after all: it counts as on its way until it is answered or dropped. */
  drop: () => void;
  /** Cuts the order to fewer units before it is sent. */
  cutTo: (quantity: number) => void;
  /** After a failure: the broker may have taken the order all the same. */
  isUnclear?: boolean;
  /** The trader has pressed an exit that finds nothing left to close, so it is not sent. */
  isNeedless?: boolean;
  /** After an answer: the broker has rejected the order since, or what was left of it. */
  isRejected?: () => boolean;
  /** Whether an exit keeps the order from leaving, which the trader hears from that exit. */
  isCalledOff?: () => boolean;
  /** Meant to close or reduce a position. */
  isExit?: boolean;
  /** The account in notices. */
  label: string;
  /** The option that the account trades. */
  tradingSymbol: string;
  quantity: number;
}

/** One ready-made order of a rule, an exit or a reconcile. */
export interface OrderLeg extends Pick<OrderTicket, 'isExitSecondary' | 'corrects' | 'isWhole' | 'isLate'> {
  tradingSymbol: string;
  /** In units; the sign is ignored, 0 skips the leg. */
  netQuantity: number;
  action: Side;
  /** Place on this account alone, with multiplier 1. Without it every copying account gets the leg. */
  positionBroker?: BrokerAccount;
  /** Meant to close or reduce a position. */
  isExit?: boolean;
  /** Covers the sales of its series, and is bought only at the accounts that make one. */
  isHedge?: boolean;
  /** The rule whose leg it is: the exit of that rule calls it off. Legs of several rules may go out together. */
  rule?: string;
}

/** An order of a broker's stream, as it is placed again or copied. */
export interface StreamedOrder {
  tradingSymbol: TradingSymbol;
  instrumentId: InstrumentId;
  side: Side;
  quantity: number;
  /** The average price of what has filled, where the broker tells. */
  averagePrice?: number;
  tag: string;
  /** Why the broker has ended it. */
  reason: string;
  /** The broker's own row, for the log. */
  row: object;
  /** The limit that the trader has named himself. The order is placed at no other price. */
  ownPrice?: number;
}

/** A row of the paper order book that the page adds before the account service has it. */
export interface PaperOrderRow {
  tradingsymbol: string;
  instrument_token: string;
  exchange: OrderRequest['exchangeSegment'];
  transaction_type: Side;
  quantity: string;
  validity: 'DAY';
  order_type: 'LIMIT' | 'MARKET';
  price: string;
  average_price: string;
  pending_quantity: 0;
  order_timestamp: string;
  product: string;
  tag: string;
  status: 'New' | 'Execute';
  order_id?: string | number;
  /** Tells rows apart that have no id yet. */
  place?: number;
}

/** The reply of the broker's order book; where its rows stand depends on the broker kind. */
export interface OrderBookReply {
  data: unknown;
}

/** An account whose safe exit has not ended, and does not run: it waits for the user's decision. */
export interface FailedBrokerEntry {
  broker: BrokerAccount;
  /**
   * What was left when the safe exit gave up: numbers of open positions and of the program's own pending orders. Absent
   * where a reload has cut it off.
   */
  details?: { positions: number; pendingOrders: number };
}

/** MTM levels in rupees, with their sign, at which a family account is exited; 0 or null is off. */
export interface AccountSlTarget {
  sl?: number | null;
  target?: number | null;
}

/** New copy multipliers of one family account; null lets the base multiplier apply. */
export interface BrokerMultiplierUpdate {
  id: number;
  multiplier?: number;
  nifty_multiplier?: number | null;
  sensex_multiplier?: number | null;
}

/** Rupees as text with one decimal. */
export interface BrokerMargins {
  total: string;
  available: string;
  utilized: string;
}

/** What the broker positions window reads of a position; `pnl` is 0 for a closed one. */
export type PricedPosition = { ltp: number; pnl: number } & Pick<
  PositionsStoryRow,
  | 'tradingSymbol'
  | 'instrument'
  | 'expiry'
  | 'derivativeType'
  | 'strikePrice'
  | 'netQuantity'
  | 'avgBuyPrice'
  | 'avgSellPrice'
  | 'closedBuyQuantity'
  | 'closedSellQuantity'
>;

export interface AccountMtm {
  /** In rupees; 0 while it is not known. */
  data: number;
  /** One of the open positions has no price, or none of today yet. */
  isUnknown?: true;
}

/** One account as the broker positions window shows it. */
export interface BrokerWisePositions {
  brokerDetails: ShownAccount;
  brokerId: number;
  positions: PricedPosition[];
  /** The account's positions are not known yet: it may hold any. */
  isUnread?: boolean;
  mtm: AccountMtm | null;
  brokerName: BrokersAlias | '';
  multiplier: number;
  nifty_multiplier: number | null;
  sensex_multiplier: number | null;
  interactiveUserId: string;
  copy_to: number;
  margins: BrokerMargins;
}

/** How one index's copy multiplier follows from the margins. */
export interface AutoMultiplierDetails {
  lotSize: number;
  freezeQty: number;
  /** Whole lots that fit in the family account's share of one freeze quantity. */
  lots: number;
  qty: number;
  multiplier: number;
  theoreticalQty: number;
}

export interface AutoMultipliers {
  multiplier: number;
  niftyMultiplier: number;
  sensexMultiplier: number;
  /** Family account's funds by the primary's. */
  ratio: number;
  niftyDetails: AutoMultiplierDetails;
  sensexDetails: AutoMultiplierDetails;
}

/** One leg as the custom order screen and the strategy builder edit it. */
export interface CustomOrderLeg {
  type: 'Buy' | 'Sell';
  strike: number | string;
  derivativeType: 'CE' | 'PE';
  orderType: Exclude<WishedType, 'SL'>;
  /** Rupees for "Limit", a percentage for "Market Protection". */
  limitPrice: number | '';
  instrumentId: InstrumentId;
  /** 1 to 20 times the order quantity. */
  multiplier: number;
  /** As the contract table writes it. */
  expiry: string;
  strikeError?: string;
  limitError?: string;
}

/** XTS keeps the broker's limit record itself, every other kind its reply under `data`. */
export type AccountFunds = Record<string, unknown>;
