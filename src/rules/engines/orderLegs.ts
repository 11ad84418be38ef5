import type { FlowResult, OrderLeg } from '../../execution';
import type { LogContext } from '../../gateway';
import { formatDate, type OptionType, type TradingSymbol } from '../../model';

type Side = OrderLeg['action'];

/** Places the legs of one rule event as one batch. */
export type SendLegs = (batch: { orders: OrderLeg[]; logContext: LogContext }) => Promise<FlowResult>;

/** The options of one underlying that end on one day, in any form of date. */
interface Contract {
  underlying: string;
  expiry: string;
}

export const opposite = (side: Side): Side => (side === 'BUY' ? 'SELL' : 'BUY');

export const optionSymbol = (contract: Contract, type: OptionType, strike: number | string): TradingSymbol =>
  `${contract.underlying} ${formatDate(contract.expiry)} ${type} ${strike}`;

export const buildOrderLeg = (
  contract: Contract,
  type: OptionType,
  strike: number,
  action: Side,
  netQuantity: number,
): OrderLeg => ({ tradingSymbol: optionSymbol(contract, type, strike), action, netQuantity });
