import { useTheme } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { PositionLtp } from '../../execution/page';
import { findNearestMultiple, getInstrumentDetails, type InstrumentId, type OptionType } from '../../model';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { green, red } from '../../ui/page';
import { QuantityPopover } from '../quantity/QuantityPopover';
import { useQuantityLimit } from '../quantity/useQuantityLimit';
import type { ChainCellSelection } from './selection';
import { type ChainKind, useSingleLegOrders } from './singleLegOrders';
import { useChainOption } from './useChainOption';

export type PopoverMode = 'buy' | 'sell';

export const modeKeys: Readonly<Record<string, PopoverMode>> = {
  '+': 'buy',
  '=': 'buy',
  F1: 'buy',
  '-': 'sell',
  F2: 'sell',
};

interface HeaderInfoProps {
  price: number;
  type: OptionType;
  mode: PopoverMode;
  instrumentId: InstrumentId | undefined;
}

/** What the popover trades. */
const StraddlePopoverHeaderInfo = ({ price, type, mode, instrumentId }: HeaderInfoProps) => {
  const isDark = useTheme().palette.mode === 'dark';
  // White text alone is too faint on the popover's colours in light mode.
  const textShadow = isDark ? undefined : '0 0 2px #000a, 0 0 3px #000a';
  return (
    <b style={{ color: isDark ? '#000' : '#fff', textShadow, whiteSpace: 'nowrap' }}>
      {mode === 'sell' ? 'S' : 'B'} {price} {type}{' '}
      {instrumentId ? <PositionLtp value={{ tradingSymbol: '', instrumentId }} /> : null}
    </b>
  );
};

interface ChainPopoverProps {
  kind: ChainKind;
  cell: ChainCellSelection;
  mode: PopoverMode;
  setMode: (mode: PopoverMode | null) => void;
  anchor: () => HTMLElement;
}

/** Asks how many units of the selected option to buy or sell, and sends the order. */
export const ChainPopover = ({ kind, cell, mode, setMode, anchor }: ChainPopoverProps) => {
  const cache = useQueryClient();
  const { palette } = useTheme();
  const { indexContractExpirations, instrumentName, instrumentExpiry } = useInstrumentStoreContext();
  const { orderQuantity } = useOrderStoreContext();
  const { instrumentId } = useChainOption(cell.type, cell.price);
  const { buy, sell, closes } = useSingleLegOrders(`${kind} Row Popover`);
  const isAllowed = useQuantityLimit();
  /** Null until the user types. Until then the quantity of the settings bar counts. */
  const [typed, setTyped] = useState<string | null>(null);

  const details = getInstrumentDetails(indexContractExpirations, instrumentName, instrumentExpiry);
  const lotSize = details.LotSize || 1;

  /** The trader's own largest quantity does not limit exits. */
  const isWithin = (quantity: number, pause?: number) =>
    closes[mode](cell.price, cell.type, quantity) || isAllowed(quantity, pause);

  const submitChainPopoverOrder = (quantity: number) => {
    // The trader may have typed the quantity to close a position, and then pressed the key of the other side.
    if (typed !== null && !isWithin(quantity, 0)) return;
    const place = mode === 'buy' ? buy : sell;
    place(cell.price, cell.type, findNearestMultiple(cache, quantity, lotSize));
  };
  return (
    <QuantityPopover
      anchor={anchor}
      mode={mode}
      modeKeys={modeKeys}
      colour={(mode === 'buy' ? green : red).E6(palette.mode)}
      header={<StraddlePopoverHeaderInfo {...cell} mode={mode} instrumentId={instrumentId} />}
      quantity={typed ?? String(orderQuantity || '')}
      lotSize={lotSize}
      onEdit={(text) => {
        const quantity = Number(text) || 0;
        if (isWithin(quantity)) setTyped(String(quantity));
      }}
      onModeKey={(next, key) => {
        setMode(next);
        if (key.startsWith('F')) setTyped(null);
      }}
      onConfirm={submitChainPopoverOrder}
      onClose={() => setMode(null)}
      disableRestoreFocus
    />
  );
};
