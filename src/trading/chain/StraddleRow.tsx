import { memo } from 'react';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { ActionCell, OpenInterestCell, PriceCell, TotalCell } from './cells';
import { PositionQtyDisplay } from './PositionQtyDisplay';
import { type ChainCellSelection, isSelected } from './selection';
import { useChainOption } from './useChainOption';

interface StraddleRowProps {
  /** The strike. */
  price: number;
  selectedCell: ChainCellSelection | null;
}

const StraddleRowInner = ({ price, selectedCell }: StraddleRowProps) => {
  const { atmPrice } = useInstrumentStoreContext();
  const { oiFlag } = useOrderStoreContext();
  const call = useChainOption('CE', price);
  const put = useChainOption('PE', price);
  const priceCell = (type: 'CE' | 'PE') => (
    <PriceCell
      kind="Straddle"
      type={type}
      strike={price}
      isSelected={isSelected(selectedCell, type, price)}
    />
  );
  return (
    <tr aria-current={(atmPrice !== 0 && price === atmPrice) || undefined}>
      {oiFlag && <OpenInterestCell type="CE" strike={price} />}
      {priceCell('CE')}
      <td>
        <span className="held">
          <PositionQtyDisplay instrumentId={call.instrumentId} />
        </span>
        <span className="strike">{price}</span>
        <span className="held">
          <PositionQtyDisplay instrumentId={put.instrumentId} />
        </span>
      </td>
      {priceCell('PE')}
      {oiFlag && <OpenInterestCell type="PE" strike={price} />}
      <TotalCell ceStrike={price} peStrike={price} />
      <ActionCell kind="Straddle" ceStrike={price} peStrike={price} />
    </tr>
  );
};

/** Whether a new selection leaves the row as it is. */
const isSame = (before: StraddleRowProps, after: StraddleRowProps): boolean =>
  before.price === after.price &&
  (['CE', 'PE'] as const).every(
    (type) =>
      isSelected(before.selectedCell, type, before.price) ===
      isSelected(after.selectedCell, type, after.price),
  );

export const StraddleRow = memo(StraddleRowInner, isSame);
