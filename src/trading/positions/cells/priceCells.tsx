import { useTheme } from '@mui/material/styles';
import { useState } from 'react';
import { unrealizedMtmKey } from '../../../execution';
import { quoteKey } from '../../../marketdata';
import { PositionLtpRefresh } from '../../../marketdata/page';
import { indianCurrencyFormatter, setting } from '../../../model';
import { useInstrumentStoreContext, useLiveElement, writeText } from '../../../model/page';
import { useUserSettings } from '../../../shell/account/page';
import { green, red } from '../../../ui/page';
import type { PositionLtpValue } from '../../records';
import type { PositionCellProps } from './whenSeen';

/** The cache key of the last price. Prices are kept under the ids of the primary's feed. */
const usePriceKey = ({ instrumentId, marketFeedId }: PositionLtpValue) => {
  const { primaryBroker, positionBroker } = useInstrumentStoreContext();
  const id = positionBroker.id === primaryBroker.id ? instrumentId : marketFeedId;
  return quoteKey(id ?? 0);
};

export const LastPrice = ({ data }: PositionCellProps) => {
  const [isPriced, setIsPriced] = useState(true);
  const element = useLiveElement([usePriceKey(data.ltp)], (span, price) => {
    writeText(span, price ? price.toFixed(2) : '');
    setIsPriced(Boolean(price));
  });
  return (
    <>
      <span ref={element} />
      {!isPriced && <PositionLtpRefresh value={data.ltp} />}
    </>
  );
};

/** What the position is worth at its last price. */
export const PositionalPos = ({ data: { posValue } }: PositionCellProps) => {
  const element = useLiveElement([usePriceKey(posValue)], (span, price) =>
    writeText(span, price ? indianCurrencyFormatter(price * posValue.netQuantity) : '-'),
  );
  return <span ref={element} />;
};

/** The profit or loss of an open position of the shown account. */
export const PositionPnl = ({ data }: PositionCellProps) => {
  const { palette } = useTheme();
  const { data: settings } = useUserSettings();
  const { positionBroker } = useInstrumentStoreContext();
  const mtmKey = unrealizedMtmKey(data.tradingSymbol, positionBroker.id);
  const element = useLiveElement([mtmKey], (figure, mtm = 0) => {
    // A sum of prices may be a hair below 0 where it should be 0, and would show as a loss.
    const gain = Math.round(mtm * 100) / 100;
    writeText(figure, `${gain > 0 ? '+' : ''}${gain.toFixed(2)}`);
    figure.style.color = (gain < 0 ? red : green).E1(palette.mode);
  });
  return setting(settings, 'hide_pnl') ? null : <b ref={element} />;
};
