import type { OrderLeg } from '../../execution';
import { closingSide } from '../../execution/underway';
import type { TradingSymbol } from '../../model';
import type { Holding, OwnPendingOrder } from '../../orderupdates';
import { type LotSizeOf, legFor } from './corrections';

/** The polls of a safe exit count from 1; its start is round 0. */
export const LAST_POLL = 5;

/** What one round has found out about the account. */
export interface ExitReading {
  open: readonly Holding[];
  /** Nothing when the order book could not be read. */
  pending: readonly OwnPendingOrder[] | undefined;
  /** Whether the account has had an order on its way since the reading began, or one whose fill is not shown yet. */
  hasOrdered: boolean;
  /** Whether the broker's positions are known to lack a trade. */
  isBehind: boolean;
  /** How many units of an option have been on their way since the reading began, on one side. */
  orderedOf: (tradingSymbol: TradingSymbol, side: OrderLeg['action']) => number;
}

export interface ExitRound {
  poll: number;
  /** Nothing when the reading has failed. */
  reading: ExitReading | undefined;
  /** The round has tried to cancel the pending orders before its reading. */
  hasCancelled: boolean;
  lotSizeOf: LotSizeOf;
}

type ExitStep = { do: 'finish' | 'giveUp' | 'cancel' | 'wait' } | { do: 'exit'; legs: OrderLeg[] };

/** Closes each position less what other orders may yet close: filled beside the exit, they would turn it round. */
const closingLegs = ({ open, pending = [], orderedOf }: ExitReading, lotSizeOf: LotSizeOf): OrderLeg[] =>
  open.flatMap(({ tradingSymbol, netQuantity }) => {
    const closing = closingSide({ netQuantity });
    const resting = pending
      .filter(({ side = closing }) => side === closing)
      .filter((order) => (order.tradingSymbol ?? tradingSymbol) === tradingSymbol)
      .reduce((sum, { quantity }) => sum + quantity, 0);
    const rest = Math.abs(netQuantity) - resting - orderedOf(tradingSymbol, closing);
    const quantity = rest - (rest % (lotSizeOf(tradingSymbol) || 1));
    return quantity > 0 ? legFor(tradingSymbol, -Math.sign(netQuantity) * quantity) : [];
  });

const isClear = ({ open, pending, hasOrdered }: ExitReading): boolean =>
  open.length === 0 && pending?.length === 0 && !hasOrdered;

export const nextExitStep = ({ poll, reading, hasCancelled, lotSizeOf }: ExitRound): ExitStep => {
  if (reading && isClear(reading)) return { do: 'finish' };
  if (poll >= LAST_POLL) return { do: 'giveUp' };
  if (!reading) return { do: 'wait' };
  if (reading.pending?.length && !hasCancelled) return { do: 'cancel' };
  const legs = closingLegs(reading, lotSizeOf);
  return legs.length > 0 ? { do: 'exit', legs } : { do: 'wait' };
};
