import { useState } from 'react';
import { readSymbol } from '../../model';
import { useQuantityLimit } from '../quantity/useQuantityLimit';
import type { PositionGridRow } from '../records';
import { openPositionKeys, type PositionMode, PositionPopover, sideOf } from './PositionPopover';
import { closingSide, usePositionOrders } from './usePositionOrders';

interface OpenPositionPopoverProps {
  row: PositionGridRow;
  anchor: HTMLElement;
  mode: PositionMode;
  setMode: (mode: PositionMode) => void;
  /** Called when an order leaves that closes the whole position. */
  onExit: () => void;
  onClose: () => void;
}

/** Buys, sells or moves an open position by a typed quantity. */
export const OpenPositionPopover = ({ row, mode, onExit, ...props }: OpenPositionPopoverProps) => {
  const { trade, shift } = usePositionOrders();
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
  const isMove = mode === 'moveAway' || mode === 'moveClose';
  const side = isMove ? closingSide[tableType] : sideOf[mode];
  const held = side === closingSide[tableType] ? actions.netQuantity : 0;
  // A stop loss may close a part while the trader types. All that he saw still counts as an exit, cut to what is left.
  const [shown] = useState(actions.netQuantity);
  const toClose = held && Math.max(held, shown);
  /** The trader's own largest quantity does not limit exits. */
  const isWithin = (quantity: number, pause?: number) => quantity <= toClose || isAllowed(quantity, pause);

  const runPositionPopoverAction = (typed: number) => {
    // The trader may have typed the quantity to close the position, and then pressed the key of another mode.
    if (!isWithin(typed, 0)) return;
    const quantity = typed <= toClose ? Math.min(typed, held) : typed;
    const move = {
      position: actions,
      direction: mode === 'moveAway' ? ('Away' as const) : ('Close' as const),
      target: target.tradingSymbol,
      quantity,
      logContext: {
        message: `User Action ${mode} ${tableType}`,
        awayStrikePrice: String(readSymbol(target.tradingSymbol ?? '').strike),
      },
    };
    const message = `User Action ${mode} ${tableType === 'Sold' ? 'Sold Position' : 'Position'}`;
    const isSent = isMove ? shift(move) : trade(side, tradingSymbol, quantity, message, { held });
    if (isSent && held && quantity >= held) onExit();
  };
  return (
    <PositionPopover
      {...props}
      press={{ side, tradingSymbol, held }}
      mode={mode}
      modeKeys={openPositionKeys}
      target={target}
      isAllowed={isWithin}
      onConfirm={runPositionPopoverAction}
    />
  );
};
