import type { FlowResult, OrderLeg } from '../../execution';
import type { LegsInput } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { type Contract, type OptionType, optionSymbol, type Side } from '../../model';

/** Places the legs of one rule event as one batch. */
export type SendLegs = (
  batch: { orders: OrderLeg[]; logContext: LogContext } & Pick<LegsInput, 'exitId' | 'isSellFirstCheck'>,
) => Promise<FlowResult>;

export const opposite = (side: Side): Side => (side === 'BUY' ? 'SELL' : 'BUY');

export const buildOrderLeg = (
  contract: Contract,
  type: OptionType,
  strike: number,
  action: Side,
  netQuantity: number,
): OrderLeg => ({ tradingSymbol: optionSymbol(contract, type, strike), action, netQuantity });

export const buildHedgeLeg = (
  contract: Contract,
  type: OptionType,
  strike: number,
  netQuantity: number,
): OrderLeg => ({ ...buildOrderLeg(contract, type, strike, 'BUY', netQuantity), isHedge: true });
