import type { TradingSymbol } from '../../model';
import { loadedInstruments } from '../../model/page';
import { type BrokerRow, numberIn, textIn } from '../brokerRows';
import { readRows } from './changes';
import type { Fill, ReportedOrder, StreamFormat } from './format';

export type Side = NonNullable<ReportedOrder['side']>;

/** The units of one side of an option, altogether and by order. */
interface Told {
  sum: number;
  byOrder: Map<string, number>;
}

/** The day's trades of an account, as the trade book and the stream tell of them. Each of the two may lack some. */
export class ToldTrades {
  readonly #told = new Map<string, Told>();
  /** The trades that the trade book has ever listed. */
  readonly #listed = new Set<string>();
  /** The rows of the trade book that are counted. */
  #counted: BrokerRow[] | undefined;
  /** The instrument lists that they were read with. */
  #lists: unknown;
  #news: Fill[] = [];

  constructor(
    private readonly format: StreamFormat,
    private readonly rows: () => BrokerRow[],
  ) {}

  /** Whether the trade book has told of the trade. */
  isListed(id: string): boolean {
    this.#countRows();
    return this.#listed.has(id);
  }

  /** A fill that the trade book does not list yet; `write` puts it there. */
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

  /** What the trade book has told of before any event, since the last call: of each order the units together. */
  takeNews(): Fill[] {
    this.#countRows();
    return this.#news.splice(0);
  }

  unitsOf(option: TradingSymbol, side: Side): number {
    this.#countRows();
    return this.#toldOf(option, side).sum;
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

  /** The broker's answers are counted once: a fill changes one row of hundreds. */
  #countRows(): void {
    const rows = this.rows();
    const lists = loadedInstruments();
    if (rows === this.#counted && lists === this.#lists) return;
    this.#counted = rows;
    this.#lists = lists;
    const { idOf, read } = this.format.fills ?? {};
    const orders = new Map<string, Fill>();
    for (const trade of readRows(this.format, rows)) {
      if (idOf) this.#listed.add(idOf(trade.row));
      const fill = read?.(trade.row) ?? { ...trade, price: trade.averagePrice };
      if (!trade.side || !trade.isCarried || !fill.isCarried || fill.unpatched) continue;
      const order = this.#nameOrder(trade.row, fill);
      const quantity = (orders.get(order)?.quantity ?? 0) + this.#unitsIn(trade, fill);
      orders.set(order, { ...fill, quantity });
    }
    for (const [order, fill] of orders) {
      const told = this.#toldOf(fill.tradingSymbol, fill.side!);
      const quantity = fill.quantity - (told.byOrder.get(order) ?? 0);
      if (quantity > 0) this.#news.push({ ...fill, quantity });
      this.#raise(told, order, fill.quantity);
    }
  }

  #nameOrder(row: BrokerRow, fill?: Fill): string {
    const { tradeFields } = this.format;
    return tradeFields ? textIn(row[tradeFields.orderId]) : (fill?.copy?.orderId ?? '');
  }

  #unitsIn({ row, quantity, unfilled }: ReportedOrder, fill?: Fill): number {
    const { tradeFields } = this.format;
    if (tradeFields) return numberIn(row[tradeFields.quantity]);
    // A part of an order may be listed with the quantity of the whole.
    return Math.min(fill?.copy?.quantity ?? 0, quantity - unfilled);
  }
}
