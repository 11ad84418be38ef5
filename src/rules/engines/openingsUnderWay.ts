import type { QueryClient } from '@tanstack/react-query';
import { type OrderLeg, orderFlowsMutationKey } from '../../execution';
import {
  type CustomBuyInput,
  type CustomSellInput,
  type LegsInput,
  quantityOnItsWay,
} from '../../execution/page';
import { pause, type TradingSymbol } from '../../model';
import { optionSymbol, readSymbol } from './orderLegs';

const LOOK_AGAIN = 50;

type Leg = Pick<OrderLeg, 'tradingSymbol' | 'action' | 'isExit'>;

/** What an order flow trades. The exit of a price rule names a strike that is sold when it has filled. */
const legsOf = (input: Partial<LegsInput & CustomBuyInput & CustomSellInput>): Leg[] => {
  const { orders, tradingSymbol, exitQty, isExit, logContext } = input;
  if (!tradingSymbol) return orders ?? [];
  const leg: Leg = { tradingSymbol, action: exitQty ? 'BUY' : 'SELL', isExit };
  const reentry = logContext?.strategy ? Number(logContext.targetStrike) : 0;
  if (!reentry) return [leg];
  const option = readSymbol(tradingSymbol);
  return [leg, { tradingSymbol: optionSymbol(option, option.type, reentry), action: 'SELL' }];
};

/**
 * The order flows that are about to open positions which the account's story does not show yet. Each answers the
 * options that it has opened or tried to, when none of its orders is on its way any more.
 */
export const openingsUnderWay = (cache: QueryClient, accountId: number): Promise<TradingSymbol[]>[] =>
  cache
    .getMutationCache()
    .findAll({ mutationKey: orderFlowsMutationKey, exact: false })
    .flatMap((flow) => {
      const legs = legsOf(flow.state.variables ?? {});
      const opened = legs.filter(({ isExit }) => !isExit).map(({ tradingSymbol }) => tradingSymbol);
      const isUnderWay = () =>
        flow.state.status === 'pending' ||
        legs.some(
          ({ tradingSymbol, action }) => quantityOnItsWay(cache, accountId, tradingSymbol, action) > 0,
        );
      const ended = async () => {
        while (isUnderWay()) await pause(LOOK_AGAIN);
        return opened;
      };
      return opened.length > 0 && isUnderWay() ? [ended()] : [];
    });
