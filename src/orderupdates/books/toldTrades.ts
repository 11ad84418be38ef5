import { type Side, type TradingSymbol, utcDay } from '../../model';
import { loadedInstruments } from '../../model/page';
import { type BrokerRow, numberIn, textIn } from '../brokerRows';
import type { Fill, ReportedOrder, StreamFormat } from '../duties/format';

/** The units traded on one side of an option: the sum of today, and those of each order, also of earlier days. */
interface Told {
  sum: number;
  byOrder: Map<string, number>;
}

/** A row of the trade book. */
interface Listed {
  row: BrokerRow;
  /** Undefined for a trade that the positions leave out. */
  told: Told | undefined;
  order: string;
  units: number;
}

/** The day's trades of an account, as the trade book and the stream tell of them. Each of the two may lack some. */
export class ToldTrades {
  readonly #told = new Map<string, Told>();
  /** The trades that the trade book has ever listed. */
  readonly #listed = new Set<string>();
  /** The trade book's rows when they were last counted. */
  #counted: BrokerRow[] | undefined;
  /** The instrument lists with which those rows were read. */
  #lists: unknown;
  /** Each row as it was last read, because an answer changes only a few of hundreds. */
  #known = new WeakMap<BrokerRow, Listed>();
  #news: Fill[] = [];
  #day = utcDay();

  constructor(
    private readonly format: StreamFormat,
    private readonly rows: () => BrokerRow[],
  ) {}

  /** Whether the trade book has told of the trade. */
  isListed(id: string): boolean {
    this.#countRows();
    return this.#listed.has(id);
  }

  /** Counts a fill that the trade book does not list yet; `write` enters it there. */
  add(fill: Fill, write: () => void): void {
    this.#countRows();
    const { tradingSymbol, side, unpatched } = fill;
    const order = this.#nameOrder(fill.row, fill);
    if (side && !unpatched) {
      const told = this.#toldOf(tradingSymbol, side);
      this.#raise(told, order, (told.byOrder.get(order) ?? 0) + fill.quantity);
    }
    write();
    this.#counted = this.rows();
  }

  /** Trades that the trade book has listed before their events came, since the last call: one fill for each order. */
  takeNews(): Fill[] {
    this.#countRows();
    return this.#news.splice(0);
  }

  unitsOf(option: TradingSymbol, side: Side): number {
    this.#countRows();
    return this.#toldOf(option, side).sum;
  }

  /** The units that an order has traded. They stay known when the trade book can no longer be read. */
  unitsOfOrder(order: string, option: TradingSymbol, side: Side): number {
    this.#countRows();
    return this.#toldOf(option, side).byOrder.get(order) ?? 0;
  }

  #toldOf(option: TradingSymbol, side: Side): Told {
    const key = `${side} ${option}`;
    const told = this.#told.get(key) ?? { sum: 0, byOrder: new Map() };
    this.#told.set(key, told);
    return told;
  }

  /** What an order has filled only grows. */
  #raise(told: Told, order: string, units: number): void {
    const before = told.byOrder.get(order) ?? 0;
    if (units <= before) return;
    told.byOrder.set(order, units);
    told.sum += units - before;
  }

  /** Overnight only the sums begin anew, because the trade book may list yesterday's orders until the morning. */
  #beginDay(): void {
    if (this.#day === utcDay()) return;
    this.#day = utcDay();
    for (const told of this.#told.values()) told.sum = 0;
  }

  #countRows(): void {
    this.#beginDay();
    const rows = this.rows();
    const lists = loadedInstruments();
    if (rows === this.#counted && lists === this.#lists) return;
    this.#counted = rows;
    if (lists !== this.#lists) this.#known = new WeakMap();
    this.#lists = lists;
    const orders = new Map<string, Listed>();
    for (const row of rows) {
      const listed = this.#known.get(row) ?? this.#read(row);
      if (!listed.told) continue;
      const { order, units } = listed;
      orders.set(order, { ...listed, units: units + (orders.get(order)?.units ?? 0) });
    }
    for (const [order, { told, row, units }] of orders) {
      const quantity = units - (told!.byOrder.get(order) ?? 0);
      if (quantity > 0) this.#news.push({ ...this.#fillOf(row), quantity });
      this.#raise(told!, order, units);
    }
  }

  #read(row: BrokerRow): Listed {
    const id = this.format.fills?.idOf?.(row);
    if (id) this.#listed.add(id);
    const order = this.format.readOrder(row);
    const fill = this.#fillOf(row);
    const isLeftOut = !order.side || !order.isCarried || !fill.isCarried || fill.unpatched;
    const listed = {
      row,
      told: isLeftOut ? undefined : this.#toldOf(order.tradingSymbol, order.side!),
      order: this.#nameOrder(row, fill),
      units: this.#unitsIn(order, fill),
    };
    this.#known.set(row, listed);
    return listed;
  }

  #fillOf(row: BrokerRow): Fill {
    const { fills, readOrder } = this.format;
    const order = readOrder(row);
    return fills?.read?.(row) ?? { ...order, price: order.averagePrice };
  }

  #nameOrder(row: BrokerRow, fill: Fill): string {
    const { tradeFields } = this.format;
    return tradeFields ? textIn(row[tradeFields.orderId]) : (fill.copy?.orderId ?? '');
  }

  #unitsIn({ row, quantity, unfilled }: ReportedOrder, fill: Fill): number {
    const { tradeFields } = this.format;
    if (tradeFields) return numberIn(row[tradeFields.quantity]);
    // A part of an order may be listed with the quantity of the whole.
    return Math.min(fill.copy?.quantity ?? 0, quantity - unfilled);
  }
}
