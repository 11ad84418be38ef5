import { EventEmitter } from 'node:events';
import { type BrokersAlias, now } from '../../src/model';
import type { Contract } from '../market/contracts';
import { isTradingTime, type Market } from '../market/market';
import { refuseUnless } from '../refusal';

type Side = 'BUY' | 'SELL';

/** Why the exchange cancels an order that would meet another of the same client; holds every broker's words for it. */
export const SELF_TRADE = 'Self trade: order cancelled due to SMPF';

export interface OrderTerms {
  contract: Contract;
  side: Side;
  quantity: number;
  /** 0 for a market order. */
  limitPrice: number;
  /** The price that wakes a stop order; 0 for any other. */
  triggerPrice: number;
  /** What does not fill at once is cancelled. */
  isImmediate?: boolean;
  tag: string;
}

/**
 * A stop order waits until its trigger is reached. An open order may be filled in part; one that has been
 * modified is "replaced" until it is filled.
 */
type OrderStatus = 'waiting' | 'open' | 'replaced' | 'filled' | 'cancelled' | 'rejected';

export interface Order extends OrderTerms {
  /** The broker's id of the order. */
  id: string;
  status: OrderStatus;
  filledQuantity: number;
  averagePrice: number;
  placedAt: number;
  changedAt: number;
  /** Why the order was rejected, or cancelled by the exchange. */
  reason: string;
}

export interface Trade {
  id: string;
  order: Order;
  quantity: number;
  price: number;
  time: number;
}

export interface Position {
  contract: Contract;
  /** Signed quantity held since an earlier day, and its price. */
  carriedQuantity: number;
  carriedPrice: number;
  /** Today's trades. */
  buyQuantity: number;
  buyValue: number;
  sellQuantity: number;
  sellValue: number;
  /** Signed quantity held now. */
  netQuantity: number;
}

export type OrderChange =
  'new' | 'modified' | 'triggered' | 'partlyFilled' | 'filled' | 'cancelled' | 'rejected';

/** What the broker knows its client by, under the names that the program's broker accounts use. */
export interface Credentials {
  client_code: string;
  interactiveUserId: string;
  marketUserId: string;
  password: string;
  /** Base32; the one-time codes of the account's logins come from it. */
  totp_secret: string;
  InteractiveApiKey: string;
  InteractiveSecretKey: string;
  MarketApiKey: string;
  MarketSecretKey: string;
}

/**
 * One client's account at one broker. It keeps every order that ever reached it, in the order of arrival, and fills
 * them at the market's last prices. The orders in its events go on changing, so whoever tells of them later has to put
 * them into words at once.
 */
export class TradingAccount extends EventEmitter<{
  order: [Order, OrderChange];
  trade: [Trade];
  reading: [];
}> {
  readonly orders: Order[] = [];
  readonly trades: Trade[] = [];
  readonly positions = new Map<string, Position>();
  /** Money paid in, in rupees. */
  funds = 50_000_000;
  /** How much of an order fills at one move of the market; at 0 every order stays open. */
  depth = Number.POSITIVE_INFINITY;
  /** How much of an order fills at most, whatever the depth. */
  readonly fillsAtMost = new Map<Order, number>();
  /** Gives the reason why the broker rejects an order that he has taken. */
  rejects?: (order: Order) => string | undefined;
  /** Gives the reason why the exchange cancels a new order before anything of it fills, such as `SELF_TRADE`. */
  cancels?: (order: Order) => string | undefined;

  #byId = new Map<string, Order>();
  #resting = new Set<Order>();
  #marginUsed = 0;
  #ordersBefore = 0;
  #tradesBefore = 0;

  constructor(
    readonly market: Market,
    readonly broker: BrokersAlias,
    readonly credentials: Credentials,
    /** A dealer trades for clients and has to name them. */
    readonly isDealer: boolean,
    private readonly numbers: { order(): string; trade(): string },
  ) {
    super();
    this.setMaxListeners(0);
  }

  get clientCode(): string {
    return this.credentials.client_code;
  }

  /** What the broker's order book shows. */
  get ordersToday(): Order[] {
    return this.orders.slice(this.#ordersBefore);
  }

  get tradesToday(): Trade[] {
    return this.trades.slice(this.#tradesBefore);
  }

  order(id: string): Order {
    const order = this.#byId.get(id);
    refuseUnless(order, `Order ${id} not found`);
    return order;
  }

  place(terms: OrderTerms): Order {
    checkTerms(terms);
    const time = now();
    const { contract, side, quantity, limitPrice, triggerPrice, isImmediate, tag } = terms;
    // Written out field by field: a spread here takes five times as long as all the rest of placing an order.
    const order: Order = {
      contract,
      side,
      quantity,
      limitPrice,
      triggerPrice,
      isImmediate,
      tag,
      id: this.numbers.order(),
      status: triggerPrice > 0 ? 'waiting' : 'open',
      filledQuantity: 0,
      averagePrice: 0,
      placedAt: time,
      changedAt: time,
      reason: '',
    };
    this.orders.push(order);
    this.#byId.set(order.id, order);
    order.reason = this.rejects?.(order) ?? this.#objection(order);
    if (order.reason) {
      this.#change(order, 'rejected', 'rejected');
      return order;
    }
    this.#resting.add(order);
    this.emit('order', order, 'new');
    const reason = this.cancels?.(order);
    if (reason) return this.cancel(order.id, reason);
    this.#match(order);
    if (order.isImmediate && this.#resting.has(order)) this.cancel(order.id);
    return order;
  }

  modify(
    id: string,
    terms: Partial<Pick<OrderTerms, 'quantity' | 'limitPrice' | 'triggerPrice' | 'tag'>>,
  ): Order {
    const order = this.#restingOrder(id);
    const changed = { ...order, ...terms };
    checkTerms(changed);
    refuseUnless(changed.quantity > order.filledQuantity, 'Quantity is below the traded quantity');
    Object.assign(order, terms);
    this.#change(order, order.status === 'waiting' ? 'waiting' : 'replaced', 'modified');
    this.#match(order);
    return order;
  }

  cancel(id: string, reason = ''): Order {
    const order = this.#restingOrder(id);
    order.reason = reason;
    this.#change(order, 'cancelled', 'cancelled');
    return order;
  }

  /** Rejects an order long after the broker has taken it. */
  reject(id: string, reason: string): void {
    const order = this.#restingOrder(id);
    order.reason = reason;
    this.#change(order, 'rejected', 'rejected');
  }

  cancelAll(of: (order: Order) => boolean = () => true): Order[] {
    return [...this.#resting].filter(of).map((order) => this.cancel(order.id));
  }

  /** Tries every resting order at the market's new prices. */
  matchAll(): void {
    for (const order of this.#resting) this.#match(order);
  }

  /** Puts a position of an earlier day into the account. */
  carry(contract: Contract, quantity: number, price: number): void {
    const position = this.#position(contract);
    position.carriedQuantity = quantity;
    position.carriedPrice = price;
    this.#hold(position, position.netQuantity + quantity);
  }

  /** Opens the books of a new day: open orders are gone, positions are carried over unless they have expired. */
  startDay(): void {
    this.cancelAll();
    this.#ordersBefore = this.orders.length;
    this.#tradesBefore = this.trades.length;
    const yesterday = [...this.positions.values()];
    this.positions.clear();
    this.#marginUsed = 0;
    for (const position of yesterday) {
      const { contract, netQuantity } = position;
      if (netQuantity !== 0 && !hasExpired(contract)) this.carry(contract, netQuantity, openPrice(position));
    }
  }

  /** The positions for the broker's answer. The event `reading` says that the client has been told of them. */
  readPositions(): Position[] {
    this.emit('reading');
    return [...this.positions.values()];
  }

  /** Signed quantities held now, by symbol: what a test compares with the program's own. */
  holdings(): Record<string, number> {
    const held = [...this.positions.values()].filter((position) => position.netQuantity !== 0);
    return Object.fromEntries(held.map((position) => [position.contract.symbol, position.netQuantity]));
  }

  /** Rupees that short positions bind. */
  get marginUsed(): number {
    return this.#marginUsed;
  }

  #objection({ contract, side, quantity }: Order): string {
    if (!isTradingTime()) return 'The market is closed';
    if (hasExpired(contract)) return 'The contract has expired';
    const held = this.positions.get(contract.symbol)?.netQuantity ?? 0;
    const after = held + (side === 'BUY' ? quantity : -quantity);
    const added = margin(contract, after) - margin(contract, held);
    return added > 0 && this.#marginUsed + added > this.funds ? 'Margin exceeds the available funds' : '';
  }

  #restingOrder(id: string): Order {
    const order = this.order(id);
    refuseUnless(this.#resting.has(order), `Order ${id} is already ${order.status}`);
    return order;
  }

  #match(order: Order): void {
    const { side, triggerPrice, limitPrice } = order;
    const price = this.market.price(order.contract);
    if (order.status === 'waiting') {
      if (side === 'BUY' ? price < triggerPrice : price > triggerPrice) return;
      this.#change(order, 'open', 'triggered');
    }
    const isWithinLimit = limitPrice === 0 || (side === 'BUY' ? price <= limitPrice : price >= limitPrice);
    if (isWithinLimit) this.#fill(order, price);
  }

  #fill(order: Order, price: number): void {
    const due = Math.min(order.quantity, this.fillsAtMost.get(order) ?? order.quantity);
    const quantity = Math.min(due - order.filledQuantity, this.depth);
    if (quantity === 0) return;
    const filled = order.filledQuantity + quantity;
    order.averagePrice = (order.averagePrice * order.filledQuantity + price * quantity) / filled;
    order.filledQuantity = filled;

    const position = this.#position(order.contract);
    if (order.side === 'BUY') {
      position.buyQuantity += quantity;
      position.buyValue += quantity * price;
      this.#hold(position, position.netQuantity + quantity);
    } else {
      position.sellQuantity += quantity;
      position.sellValue += quantity * price;
      this.#hold(position, position.netQuantity - quantity);
    }

    const trade = { id: this.numbers.trade(), order, quantity, price, time: now() };
    this.trades.push(trade);
    if (filled === order.quantity) this.#change(order, 'filled', 'filled');
    else this.#change(order, order.status, 'partlyFilled');
    this.emit('trade', trade);
  }

  #change(order: Order, status: OrderStatus, change: OrderChange): void {
    order.status = status;
    order.changedAt = now();
    if (status === 'filled' || status === 'cancelled' || status === 'rejected') this.#resting.delete(order);
    this.emit('order', order, change);
  }

  #hold(position: Position, netQuantity: number): void {
    const { contract } = position;
    this.#marginUsed += margin(contract, netQuantity) - margin(contract, position.netQuantity);
    position.netQuantity = netQuantity;
  }

  #position(contract: Contract): Position {
    let position = this.positions.get(contract.symbol);
    if (!position) {
      position = {
        contract,
        carriedQuantity: 0,
        carriedPrice: 0,
        buyQuantity: 0,
        buyValue: 0,
        sellQuantity: 0,
        sellValue: 0,
        netQuantity: 0,
      };
      this.positions.set(contract.symbol, position);
    }
    return position;
  }
}

const hasExpired = ({ expiryDay }: Contract): boolean =>
  now() >= new Date(expiryDay.getFullYear(), expiryDay.getMonth(), expiryDay.getDate() + 1).getTime();

/** The average price of all that was bought of a long position, or sold of a short one. */
const openPrice = (position: Position): number => {
  const { netQuantity, carriedQuantity, carriedPrice, buyQuantity, buyValue, sellQuantity, sellValue } =
    position;
  const [quantity, value] = netQuantity > 0 ? [buyQuantity, buyValue] : [sellQuantity, sellValue];
  const carried = Math.max(netQuantity > 0 ? carriedQuantity : -carriedQuantity, 0);
  return (carried * carriedPrice + value) / (carried + quantity || 1);
};

const isWholeTicks = (price: number): boolean =>
  price >= 0 && Math.abs(price * 20 - Math.round(price * 20)) < 1e-6;

const checkTerms = ({ contract, quantity, limitPrice, triggerPrice }: OrderTerms): void => {
  const { lotSize, freezeQuantity } = contract.underlying;
  refuseUnless(Number.isInteger(quantity) && quantity > 0, 'Quantity must be a whole number above 0');
  refuseUnless(quantity % lotSize === 0, `Quantity must be a multiple of the lot size ${lotSize}`);
  refuseUnless(quantity <= freezeQuantity, `Quantity exceeds the freeze quantity ${freezeQuantity}`);
  refuseUnless(
    isWholeTicks(limitPrice) && isWholeTicks(triggerPrice),
    'Price must be a multiple of the tick size 0.05',
  );
};

/** Who sells options deposits an eighth of what the contracts are worth; who holds them deposits nothing. */
const margin = (contract: Contract, netQuantity: number): number =>
  netQuantity < 0 ? (-netQuantity * contract.strike) / 8 : 0;
