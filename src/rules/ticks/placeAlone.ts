import type { OrderLeg } from '../../execution';
import type { CustomBuyInput, CustomSellInput } from '../../execution/page';
import type { LogContext } from '../../gateway';

export interface LoneOrders {
  buy: (order: CustomBuyInput) => Promise<unknown>;
  sell: (order: CustomSellInput) => Promise<unknown>;
}

/** Who places the order: a level, named by the id of its exit, or a price rule. */
type Owner = { exitId: string | undefined } | Required<Pick<CustomBuyInput, 'priceRule'>>;

/** Places one order that waits for no other. */
export const placeAlone = (
  { buy, sell }: LoneOrders,
  leg: OrderLeg,
  terms: Owner & { logContext: LogContext },
) => {
  const { tradingSymbol, netQuantity, isExit } = leg;
  const order = { tradingSymbol, isExit, ...terms };
  return leg.action === 'BUY'
    ? buy({ ...order, exitQty: netQuantity })
    : sell({ ...order, orderQuantity: netQuantity, isHedge: false });
};
