import { memo } from 'react';
import { useOrderStoreContext } from '../../model/page';
import { ActionCell, OpenInterestCell, PriceCell, TotalCell } from './cells';
import { PositionQtyDisplay } from './PositionQtyDisplay';
import { type ChainCellSelection, type ChainLegs, isSelected } from './selection';
import { useChainOption } from './useChainOption';

interface StrangleRowProps extends ChainLegs {
  /** Points between each strike and the ATM strike. */
  interval: number;
  selectedCell: ChainCellSelection | null;
}

const StrangleRowInner = ({ interval, ceStrike, peStrike, selectedCell }: StrangleRowProps) => {
  const { oiFlag } = useOrderStoreContext();
  const call = useChainOption('CE', ceStrike);
  const put = useChainOption('PE', peStrike);
  return (
    <tr>
      {oiFlag && <OpenInterestCell type="CE" strike={ceStrike} />}
      <PriceCell
        kind="Strangle"
        type="CE"
        strike={ceStrike}
        isSelected={isSelected(selectedCell, 'CE', ceStrike)}
      />
      <td>
        <span className="held">
          <PositionQtyDisplay instrumentId={call.instrumentId} />
        </span>
        <b>{ceStrike}</b>
      </td>
      <td>
        <b>{interval}</b>
      </td>
      <td>
        <b>{peStrike}</b>
        <span className="held">
          <PositionQtyDisplay instrumentId={put.instrumentId} />
        </span>
      </td>
      <PriceCell
        kind="Strangle"
        type="PE"
        strike={peStrike}
        isSelected={isSelected(selectedCell, 'PE', peStrike)}
      />
      {oiFlag && <OpenInterestCell type="PE" strike={peStrike} />}
      <TotalCell ceStrike={ceStrike} peStrike={peStrike} />
      <ActionCell kind="Strangle" ceStrike={ceStrike} peStrike={peStrike} />
    </tr>
  );
};

/** Whether a new selection leaves the row as it is. */
const isSame = (before: StrangleRowProps, after: StrangleRowProps): boolean =>
  before.interval === after.interval &&
  before.ceStrike === after.ceStrike &&
  before.peStrike === after.peStrike &&
  isSelected(before.selectedCell, 'CE', before.ceStrike) ===
    isSelected(after.selectedCell, 'CE', after.ceStrike) &&
  isSelected(before.selectedCell, 'PE', before.peStrike) ===
    isSelected(after.selectedCell, 'PE', after.peStrike);

export const StrangleRow = memo(StrangleRowInner, isSame);
