import { readSymbol } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { useQuantityLimit } from '../quantity/useQuantityLimit';
import type { PositionGridRow } from '../records';
import { openPositionKeys, type PositionMode, PositionPopover } from './PositionPopover';
import { usePositionOrders } from './usePositionOrders';

interface OpenPositionPopoverProps {
  row: PositionGridRow;
  anchor: HTMLElement;
  mode: PositionMode;
  setMode: (mode: PositionMode) => void;
  /** An order leaves that closes all of the position. */
  onExit: () => void;
  onClose: () => void;
}

/** Buys, sells or moves an open position by a typed quantity. */
export const OpenPositionPopover = ({ row, mode, onExit, ...props }: OpenPositionPopoverProps) => {
  const { trade, shift, isHeldAlone, refuseWhileExiting } = usePositionOrders();
  const { primaryBroker, positionBroker } = useInstrumentStoreContext();
  const isAllowed = useQuantityLimit();
  const { tradingSymbol, tableType, actions } = row;
  // Prices are kept under the ids of the primary's feed.
  const own = { tradingSymbol, instrumentId: row.ltp.marketFeedId || row.instrumentId };
  const target = {
    buy: own,
    sell: own,
    moveAway: {
      tradingSymbol: actions.moveAwayTradingSymbol,
      instrumentId: actions.moveAwayInstrumentId,
    },
    moveClose: {
      tradingSymbol: actions.closeAwayTradingSymbol,
      instrumentId: actions.closeAwayInstrumentId,
    },
  }[mode];

  const isEntry = mode === (tableType === 'Sold' ? 'sell' : 'buy');
  const isAlone = !isEntry && isHeldAlone(tradingSymbol);
  const runPositionPopoverAction = (quantity: number) => {
    if (refuseWhileExiting(tradingSymbol, isAlone)) return;
    if (!isEntry && quantity >= actions.netQuantity) onExit();
    if (mode === 'buy' || mode === 'sell') {
      const message = `User Action ${mode} ${tableType === 'Sold' ? 'Sold Position' : 'Position'}`;
      // The other accounts may not hold what a family account does: what closes it there opens nothing here.
      const isExit = positionBroker.id !== primaryBroker.id && !isEntry;
      const units = isExit ? Math.min(quantity, actions.netQuantity) : quantity;
      trade(mode === 'buy' ? 'BUY' : 'SELL', tradingSymbol, units, message, { isExit });
      return;
    }
    void shift({
      position: actions,
      direction: mode === 'moveAway' ? 'Away' : 'Close',
      target: target.tradingSymbol,
      quantity,
      logContext: {
        message: `User Action ${mode} ${tableType}`,
        awayStrikePrice: String(readSymbol(target.tradingSymbol ?? '').strike),
      },
    });
  };
  return (
    <PositionPopover
      {...props}
      position={tradingSymbol}
      mode={mode}
      modeKeys={openPositionKeys}
      target={target}
      isAlone={isAlone}
      isAllowed={isAllowed}
      onConfirm={runPositionPopoverAction}
    />
  );
};
