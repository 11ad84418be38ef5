import { BrokersAlias, ORDER_TAG } from '../../model';
import { type BrokerRow, numberIn, textIn } from '../brokerRows';
import type { NormalizedOrder, OwnPendingOrder } from '../records';
import { transformOrderData } from './orderFields';
import { resolveOrderTradingSymbol } from './resolveOrderTradingSymbol';

/** An order that has been moved towards the market is as pending as a new one. */
const CHANGED = ['open pending', 'modified'];

const PENDING_ORDER_STATUSES = [
  'pendingnew',
  'new',
  'partiallyfilled',
  'pendingreplace',
  'replaced',
  'pending',
  'open',
  ...CHANGED,
];

const word = (status: unknown): string => textIn(status).trim().toLowerCase();

/** The orders of a book that may still fill. */
export const pendingOrders = (rows: readonly BrokerRow[], broker: BrokersAlias): NormalizedOrder[] =>
  transformOrderData(rows, broker).filter(({ OrderStatus }) =>
    PENDING_ORDER_STATUSES.includes(word(OrderStatus)),
  );

const sides: Partial<Record<string, 'BUY' | 'SELL'>> = { b: 'BUY', buy: 'BUY', s: 'SELL', sell: 'SELL' };

/** At Kotak the program's orders come without `GuiOrdId`, and their tag does not always come back. */
const mayBeOwn = ({ GuiOrdId, strategyCode }: BrokerRow, broker: BrokersAlias): boolean =>
  broker === BrokersAlias.KOTAK && !GuiOrdId && !strategyCode;

/** The program's orders that may still fill. In doubt an order counts as one: an exit beside it would sell twice. */
export const ownPendingOrders = (rows: readonly BrokerRow[], broker: BrokersAlias) =>
  Promise.all(
    rows
      .flatMap((row) => pendingOrders([row], broker).map((order) => ({ row, order })))
      .filter(
        ({ row, order }) =>
          textIn(order.orderUniqueIdentifier).startsWith(ORDER_TAG) || mayBeOwn(row, broker),
      )
      .map(
        async ({ order }): Promise<OwnPendingOrder> => ({
          side: sides[word(order.OrderSide)],
          tradingSymbol: (await resolveOrderTradingSymbol(order).catch(() => '')) || undefined,
          quantity:
            numberIn(order.LeavesQuantity) || numberIn(order.OrderQuantity) - numberIn(order.FilledQuantity),
        }),
      ),
  );

/** Which orders of a broker can be cancelled, and by what they are named. */
interface CancelRule {
  statusOf(row: BrokerRow): unknown;
  isOpen(status: string): boolean;
  idOf(row: BrokerRow): unknown;
}

const among =
  (...open: string[]) =>
  (status: string) =>
    open.includes(status) || CHANGED.includes(status);

const unless =
  (...ended: string[]) =>
  (status: string) =>
    status !== '' && !status.includes('reject') && !ended.includes(status);

const commonRule: CancelRule = {
  statusOf: (row) => row.status || row.ordSt,
  isOpen: unless('execute', 'complete', 'cancelled'),
  idOf: (row) => row.order_id ?? row.nOrdNo,
};

const cancelRules: Record<BrokersAlias, CancelRule> = {
  // It finds nothing in an XTS book, whose orders are cancelled by segment.
  [BrokersAlias.XTS]: commonRule,
  [BrokersAlias.UPSTOX]: commonRule,
  [BrokersAlias.PAPERTRADE]: commonRule,
  [BrokersAlias.KOTAK]: commonRule,
  [BrokersAlias.ANGLEONE]: {
    statusOf: (row) => row.status || row.orderstatus,
    isOpen: among('open', 'pending'),
    idOf: (row) => row.orderid,
  },
  [BrokersAlias.MULTITRADE]: {
    statusOf: (row) => row.status || row.orderstatus,
    isOpen: among('open', 'pending'),
    idOf: (row) => row.order_id,
  },
  [BrokersAlias.Zerodha]: {
    statusOf: (row) => row.status,
    isOpen: unless('complete', 'cancelled'),
    idOf: (row) => row.order_id,
  },
  [BrokersAlias.GREEK]: {
    statusOf: (row) => row.order_status,
    isOpen: unless('traded', 'cancelled'),
    idOf: (row) => row.gorderid,
  },
  [BrokersAlias.KAMBALA]: {
    statusOf: (row) => row.status,
    isOpen: among('pendingnew', 'new', 'replaced', 'pending', 'open'),
    idOf: (row) => row.norenordno,
  },
};

/** The ids of the orders that can be cancelled, whoever has placed them. */
export const cancellableIds = (rows: readonly BrokerRow[], broker: BrokersAlias): string[] => {
  const { statusOf, isOpen, idOf } = cancelRules[broker] ?? commonRule;
  return rows.filter((row) => isOpen(word(statusOf(row)))).map((row) => textIn(idOf(row)));
};
