import RefreshIcon from '@mui/icons-material/Refresh';
import type { TradingSymbol } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { useContractQuote } from '../priceHooks';
import type { InstrumentId, InstrumentToSubscribe } from '../records';
import { useSingleSubscribeInstrument } from '../xts/subscriptions';

interface PositionLtpRefreshProps {
  value: { tradingSymbol: TradingSymbol; instrumentId: InstrumentId; marketFeedId?: InstrumentId };
}

/** A position's last price, or a button that has the price sent. */
export const PositionLtpRefresh = ({ value }: PositionLtpRefreshProps) => {
  const { primaryBroker, positionBroker } = useInstrumentStoreContext();
  const { tradingSymbol, marketFeedId, instrumentId } = value;
  // Prices come from the primary account's feed, whoever holds the position.
  const id = (positionBroker.id === primaryBroker.id ? instrumentId : marketFeedId) ?? 0;
  const { data: quote } = useContractQuote(id);
  return quote ? quote : <RefreshPrice instrumentId={id} tradingSymbol={tradingSymbol} />;
};

const RefreshPrice = (instrument: InstrumentToSubscribe) => {
  const { mutate: subscribe } = useSingleSubscribeInstrument();
  return (
    <RefreshIcon
      titleAccess="Refresh"
      fontSize="small"
      sx={{ cursor: 'pointer' }}
      onClick={() => subscribe(instrument)}
    />
  );
};
