import type { TradingSymbol } from '../../model';
import { type BrokerRow, numberIn, textIn } from '../brokerRows';
import { readRows } from './changes';
import type { Fill, ReportedOrder, StreamFormat } from './format';

export type Side = NonNullable<ReportedOrder['side']>;
type SidedOption = Pick<ReportedOrder, 'tradingSymbol' | 'side'>;

/** The day's trades of an account, as the trade book and the stream tell of them. Each of the two may lack some. */
export class ToldTrades {
  /** By order: what the stream has told of, and the trade book before it. */
  readonly #heard = new Map<string, SidedOption & { units: number }>();

  /** What each row of the trade book was read as: a fill changes one of hundreds. */
  readonly #known = new WeakMap<BrokerRow, { order: string; units: number }>();

  constructor(
    private readonly format: StreamFormat,
    private readonly listed: () => BrokerRow[],
  ) {}

  /** A fill that the trade book does not list yet. */
  add(fill: Fill): void {
    const { tradingSymbol, side, unpatched } = fill;
    if (unpatched || !side) return;
    const order = this.#nameOrder(fill.row, fill);
    const before = this.#byOrder(tradingSymbol, side).get(order) ?? 0;
    this.#heard.set(order, { tradingSymbol, side, units: before + fill.quantity });
  }

  unitsOf(option: TradingSymbol, side: Side): number {
    let sum = 0;
    for (const units of this.#byOrder(option, side).values()) sum += units;
    return sum;
  }

  #byOrder(option: TradingSymbol, side: Side): Map<string, number> {
    const isMeant = (order: SidedOption) => order.tradingSymbol === option && order.side === side;
    const byOrder = new Map<string, number>();
    for (const trade of readRows(this.format, this.listed())) {
      if (!trade.isCarried || !isMeant(trade)) continue;
      const { order, units } = this.#known.get(trade.row) ?? this.#read(trade);
      byOrder.set(order, (byOrder.get(order) ?? 0) + units);
    }
    for (const [order, heard] of this.#heard)
      if (isMeant(heard)) byOrder.set(order, Math.max(byOrder.get(order) ?? 0, heard.units));
    return byOrder;
  }

  #read(trade: ReportedOrder): { order: string; units: number } {
    const fill = this.format.fills?.read?.(trade.row);
    const isLeftOut = fill?.isCarried === false || fill?.unpatched;
    const told = {
      order: this.#nameOrder(trade.row, fill),
      units: isLeftOut ? 0 : this.#unitsIn(trade, fill),
    };
    this.#known.set(trade.row, told);
    return told;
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
