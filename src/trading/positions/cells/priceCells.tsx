import { useTheme } from '@mui/material/styles';
import { unrealizedMtmKey } from '../../../execution';
import { PositionLtpRefresh, useContractQuote } from '../../../marketdata/page';
import { indianCurrencyFormatter, setting } from '../../../model';
import { useCacheEntry, useInstrumentStoreContext } from '../../../model/page';
import { useUserSettings } from '../../../shell/account/page';
import { green, red } from '../../../ui/page';
import type { PositionLtpValue } from '../../records';
import type { PositionCellProps } from './whenSeen';

/** The last price; prices are kept under the ids of the primary's feed. */
const usePositionPrice = ({ instrumentId, marketFeedId }: PositionLtpValue) => {
  const { primaryBroker, positionBroker } = useInstrumentStoreContext();
  const id = positionBroker.id === primaryBroker.id ? instrumentId : marketFeedId;
  return useContractQuote(id ?? 0).data;
};

export const LastPrice = ({ data }: PositionCellProps) => {
  const price = usePositionPrice(data.ltp);
  return price ? price.toFixed(2) : <PositionLtpRefresh value={data.ltp} />;
};

/** What the position is worth at its last price. */
export const PositionalPos = ({ data: { posValue } }: PositionCellProps) => {
  const price = usePositionPrice(posValue);
  return price ? indianCurrencyFormatter(price * posValue.netQuantity) : '-';
};

/** What a position of the shown account has brought so far. */
const usePositionMtm = (tradingSymbol: string) => {
  const { positionBroker } = useInstrumentStoreContext();
  return useCacheEntry(unrealizedMtmKey(tradingSymbol, positionBroker.id));
};

export const PositionPnl = ({ data }: PositionCellProps) => {
  const { palette } = useTheme();
  const { data: settings } = useUserSettings();
  const { data: mtm = 0 } = usePositionMtm(data.tradingSymbol);
  if (setting(settings, 'hide_pnl')) return null;
  // A sum of prices may miss 0 by a hair, on the side of a loss.
  const gain = Math.round(mtm * 100) / 100;
  return (
    <b style={{ color: (gain < 0 ? red : green).E1(palette.mode) }}>
      {gain > 0 && '+'}
      {gain.toFixed(2)}
    </b>
  );
};
