import type { OrderLeg } from '../../execution';
import type { CustomBuyInput, CustomSellInput } from '../../execution/page';
import type { LogContext } from '../../gateway';

export interface LoneOrders {
  buy: (order: CustomBuyInput) => Promise<unknown>;
  sell: (order: CustomSellInput) => Promise<unknown>;
}

/** One order that waits for no other. */
export const placeAlone = ({ buy, sell }: LoneOrders, leg: OrderLeg, logContext: LogContext) => {
  const { tradingSymbol, netQuantity, isExit } = leg;
  const order = { tradingSymbol, isExit, logContext };
  return leg.action === 'BUY'
    ? buy({ ...order, exitQty: netQuantity })
    : sell({ ...order, orderQuantity: netQuantity, isHedge: false });
};
