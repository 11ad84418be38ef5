import { useTheme } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { quoteKey } from '../../marketdata';
import { type InstrumentId, now, type OptionType, setting } from '../../model';
import { useOrderStoreContext } from '../../model/page';
import { useUserSettings } from '../../shell/account/page';
import { useBuyOrder, useSellOrder } from './chainOrderHooks';
import { OrderButton } from './OrderButton';
import { getOIHeatmapStyle } from './oiHeatmapStyle';
import { useOIRank } from './openInterest';
import { LtpQuoteDisplay, QuoteOIDisplays, TotalQuoteDisplay } from './quoteDisplays';
import { type ChainLegs, cellName } from './selection';
import { type ChainKind, useSingleLegOrders } from './singleLegOrders';
import { useChainOption } from './useChainOption';

interface OptionCellProps {
  type: OptionType;
  strike: number;
}

export const OpenInterestCell = ({ type, strike }: OptionCellProps) => {
  const theme = useTheme();
  const { tradingSymbol } = useChainOption(type, strike);
  const rank = useOIRank(tradingSymbol);
  return (
    <td>
      <span className="oi" style={getOIHeatmapStyle(rank, type, theme)}>
        <QuoteOIDisplays instrumentId={tradingSymbol} />
      </span>
    </td>
  );
};

interface PriceCellProps extends OptionCellProps {
  kind: ChainKind;
  isSelected: boolean;
}

/** An option's price between the buttons that buy and sell it. Buying stands on the outer side. */
export const PriceCell = ({ kind, type, strike, isSelected }: PriceCellProps) => {
  const { orderQuantity, hedgeFlag } = useOrderStoreContext();
  const { data: settings } = useUserSettings();
  const { instrumentId } = useChainOption(type, strike);
  const { buy, sell } = useSingleLegOrders(`${kind} Row`);

  const option = `${strike} ${type}`;
  const buttons = [
    <OrderButton
      key="buy"
      side="buy"
      option={option}
      onPress={() => buy(strike, type, orderQuantity * setting(settings, 'buy_multiplier'))}
    />,
    <OrderButton
      key="sell"
      side="sell"
      option={option}
      isHedged={hedgeFlag}
      onPress={() => sell(strike, type, orderQuantity)}
    />,
  ];
  const [left, right] = type === 'CE' ? buttons : buttons.toReversed();
  return (
    <td data-cell={cellName({ price: strike, type })} aria-current={isSelected || undefined}>
      {left}
      <span className="price">
        <LtpQuoteDisplay instrumentId={instrumentId} />
      </span>
      {right}
    </td>
  );
};

export const TotalCell = ({ ceStrike, peStrike }: ChainLegs) => {
  const call = useChainOption('CE', ceStrike);
  const put = useChainOption('PE', peStrike);
  return (
    <td>
      <span className="price total">
        <TotalQuoteDisplay ceInstrumentId={call.instrumentId} peInstrumentId={put.instrumentId} />
      </span>
    </td>
  );
};

/** Trades both legs of a row at once. */
export const ActionCell = ({ kind, ceStrike, peStrike }: ChainLegs & { kind: ChainKind }) => {
  const cache = useQueryClient();
  const { hedgeFlag: isHedge } = useOrderStoreContext();
  const { data: settings } = useUserSettings();
  const call = useChainOption('CE', ceStrike);
  const put = useChainOption('PE', peStrike);
  const { mutate: sellBoth } = useSellOrder(ceStrike, peStrike);
  const { mutate: buyBoth } = useBuyOrder(ceStrike, peStrike);

  const isStraddle = kind === 'Straddle';
  const priceOf = (id: InstrumentId | undefined) => (id ? cache.getQueryData(quoteKey(id)) : undefined);
  const contextOf = (letters: string) => {
    const ceLtp = priceOf(call.instrumentId);
    const peLtp = priceOf(put.instrumentId);
    const premium = ((ceLtp ?? 0) + (peLtp ?? 0)).toFixed(2);
    return {
      isHedge,
      ...(isStraddle
        ? { Strike: ceStrike, straddleLTP: premium }
        : { ceStrike, peStrike, strangleLTP: premium }),
      ceLtp,
      peLtp,
      message: `${kind} Action (${letters})`,
      executedAt: now(),
    };
  };
  const multipliers = isStraddle && {
    sellMultiplier: setting(settings, 'sell_multiplier'),
    buyMultiplier: setting(settings, 'buy_multiplier'),
  };
  const option = isStraddle ? `${ceStrike} straddle` : `${ceStrike} CE and ${peStrike} PE`;
  return (
    <td>
      <OrderButton
        side="sell"
        option={option}
        isHedged={isHedge}
        onPress={() => sellBoth({ ...contextOf(isHedge ? 'S + B' : 'S'), ...multipliers })}
      />
      <OrderButton side="buy" option={option} onPress={() => buyBoth(contextOf('B'))} />
    </td>
  );
};
