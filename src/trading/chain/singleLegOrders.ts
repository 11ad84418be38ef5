import { useQueryClient } from '@tanstack/react-query';
import { useCustomBuy, useCustomSell } from '../../execution/page';
import { onlyCloses } from '../../execution/underway';
import { now, type OptionType, optionSymbol, type Side, setting } from '../../model';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { useUserSettings } from '../../shell/account/page';

export type ChainKind = 'Straddle' | 'Strangle';

/** Orders of one option of the chain. `source` names the control in the log. */
export const useSingleLegOrders = (source: `${ChainKind} Row` | `${ChainKind} Row Popover`) => {
  const cache = useQueryClient();
  const { hedgeFlag } = useOrderStoreContext();
  const { instrumentName: underlying, instrumentExpiry: expiry } = useInstrumentStoreContext();
  const { data: settings } = useUserSettings();
  const { mutate: placeBuy } = useCustomBuy(false);
  const { mutate: placeSell } = useCustomSell(false);

  const multipliers = {
    sell: setting(settings, 'sell_multiplier'),
    buy: setting(settings, 'buy_multiplier'),
  };
  const isExit = (side: Side, strike: number, type: OptionType, units: number) =>
    onlyCloses(cache, { side, tradingSymbol: optionSymbol({ underlying, expiry }, type, strike), units });
  /** Whether such an order closes what is held, and opens nothing. */
  const closes = {
    buy: (strike: number, type: OptionType, quantity: number) => isExit('BUY', strike, type, quantity),
    sell: (strike: number, type: OptionType, quantity: number) =>
      !hedgeFlag && isExit('SELL', strike, type, quantity * multipliers.sell),
  };
  const contextOf = (strikePrice: number, letters: string) => ({
    strikePrice,
    message: `User Action ${source} (${letters})`,
    executedAt: now(),
    sell_multiplier: multipliers.sell,
    buy_multiplier: multipliers.buy,
  });
  return {
    closes,
    buy: (strikePrice: number, type: OptionType, quantity: number) =>
      placeBuy({
        strikePrice,
        type,
        exitQty: quantity,
        isExit: closes.buy(strikePrice, type, quantity),
        logContext: contextOf(strikePrice, 'B'),
      }),
    /** The quantity is multiplied by the user's multiplier for sales. */
    sell: (strikePrice: number, type: OptionType, quantity: number) =>
      placeSell({
        strikePrice,
        type,
        orderQuantity: quantity,
        isHedge: hedgeFlag,
        isExit: closes.sell(strikePrice, type, quantity),
        isSellFirstCheck: true,
        multipliers,
        logContext: { ...contextOf(strikePrice, hedgeFlag ? 'S + B' : 'S'), isHedge: hedgeFlag },
      }),
  };
};
