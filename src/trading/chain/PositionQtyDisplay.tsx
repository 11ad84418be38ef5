import { useTheme } from '@mui/material/styles';
import type { InstrumentId } from '../../model';
import { useInstrumentStoreContext, usePositionStories } from '../../model/page';
import { green, red } from '../../ui/page';

/** "75", "10K", "12.3K". */
export const shortQuantity = (quantity: number): string => {
  if (quantity <= 9999) return String(Math.round(quantity));
  return `${(quantity / 1000).toFixed(1).replace(/\.0$/, '')}K`;
};

/** What the shown account holds of an option of the chain. `instrumentId` is the option's id at the primary's feed. */
export const PositionQtyDisplay = ({ instrumentId }: { instrumentId: InstrumentId | undefined }) => {
  const { palette } = useTheme();
  const { positionBroker, thirdPartyBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(positionBroker.id);
  if (!instrumentId) return null;

  const isAtFeed = positionBroker.brokerName === thirdPartyBroker;
  const total = (story?.data ?? [])
    .filter((row) => String(isAtFeed ? row.instrumentId : row.marketFeedId) === String(instrumentId))
    .reduce((sum, { netQuantity }) => sum + (Number(netQuantity) || 0), 0);
  if (total === 0) return null;
  const colour = (total > 0 ? green : red).E1(palette.mode);
  return <b style={{ fontSize: 10, color: colour }}>{shortQuantity(Math.abs(total))}</b>;
};
