import type { OrderLeg } from '../../execution';
import type { CustomBuyInput, CustomSellInput } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { readSymbol } from '../../model';

export interface LoneOrders {
  buy: (order: CustomBuyInput) => Promise<unknown>;
  sell: (order: CustomSellInput) => Promise<unknown>;
}

/** One order that waits for no other. */
export const placeAlone = ({ buy, sell }: LoneOrders, leg: OrderLeg, logContext: LogContext) => {
  const { tradingSymbol, netQuantity, isExit } = leg;
  const { strike, type } = readSymbol(tradingSymbol);
  const order = { strikePrice: strike, type: type!, tradingSymbol, isExit, logContext };
  return leg.action === 'BUY'
    ? buy({ ...order, exitQty: netQuantity })
    : sell({ ...order, orderQuantity: netQuantity, isHedge: false });
};
