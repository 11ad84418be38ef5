import { useTheme } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { PositionLtp } from '../../execution/page';
import { type InstrumentId, readSymbol, setting, type TradingSymbol, userSettingsKey } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { brand, green, orange, red } from '../../ui/page';
import { QuantityPopover } from '../quantity/QuantityPopover';
import type { Press } from './decidePress';
import { useContractDetails } from './useContractDetails';
import { useOrderQuantityFor } from './useOrderQuantityFor';
import { usePressDecision } from './usePressDecision';

const tradeKeys = { '+': 'buy', '=': 'buy', F1: 'buy', '-': 'sell', F2: 'sell' } as const;
const shiftKeys = { F3: 'moveAway', F4: 'moveClose' } as const;

export type TradeMode = 'buy' | 'sell';
export type PositionMode = TradeMode | 'moveAway' | 'moveClose';

export const closedPositionKeys: Readonly<Record<string, TradeMode>> = tradeKeys;
export const openPositionKeys: Readonly<Record<string, PositionMode>> = { ...tradeKeys, ...shiftKeys };

export const sideOf = { buy: 'BUY', sell: 'SELL' } as const;

const letters = { buy: 'B', sell: 'S', moveAway: 'MA', moveClose: 'MC' };

const useModeColours = () => {
  const { mode } = useTheme().palette;
  return { buy: green.E6(mode), sell: red.E6(mode), moveAway: brand[400], moveClose: orange[400] };
};

interface Option {
  tradingSymbol?: TradingSymbol;
  instrumentId?: InstrumentId;
}

/** What would be traded, and at what price. */
const PopoverHeaderInfo = ({ mode, tradingSymbol, instrumentId = 0 }: Option & { mode: PositionMode }) => {
  if (!tradingSymbol) return <b>No Strike Available</b>;
  const { strike, type } = readSymbol(tradingSymbol);
  return (
    <b style={{ whiteSpace: 'nowrap' }}>
      {letters[mode]} {type ? `${strike} ${type}` : tradingSymbol}{' '}
      <PositionLtp value={{ tradingSymbol, instrumentId }} />
    </b>
  );
};

interface PositionPopoverProps<Mode extends PositionMode> {
  /** The cell that has the keyboard. */
  anchor: HTMLElement;
  /** What Enter does with the quantity. */
  press: Omit<Press, 'units'>;
  mode: Mode;
  modeKeys: Readonly<Record<string, Mode>>;
  setMode: (mode: Mode) => void;
  /** The option that the mode trades. */
  target: Option;
  /** Whether the user may type that many units. */
  isAllowed?: (quantity: number) => boolean;
  onConfirm: (quantity: number) => void;
  onClose: () => void;
}

/** Asks under a cell how many units of a position to trade or to move. */
export const PositionPopover = <Mode extends PositionMode>({
  press,
  target,
  isAllowed = () => true,
  setMode,
  ...props
}: PositionPopoverProps<Mode>) => {
  const cache = useQueryClient();
  const { primaryBroker, positionBroker } = useInstrumentStoreContext();
  const decide = usePressDecision();
  const contractOf = useContractDetails();
  const orderQuantity = useOrderQuantityFor(press.tradingSymbol);
  const [quantity, setQuantity] = useState(String(orderQuantity || ''));

  /** For the row of a family account: which accounts Enter trades at, and how much, or why at none. */
  const accounts = () => {
    const { order, refusal } = decide({ ...press, units: Number(quantity) });
    if (refusal) return refusal;
    if (order.isAlone) return 'At this account alone';
    const isAsked = !setting(cache.getQueryData(userSettingsKey), 'disable_primary');
    const atPrimary = isAsked ? `, ${order.units} primary` : '';
    return `At all accounts:\n${order.unitsHere} here${atPrimary}`;
  };
  return (
    <QuantityPopover
      {...props}
      colour={useModeColours()[props.mode]}
      header={
        // White text is too faint on the popover's colours.
        <div style={{ color: '#000' }}>
          <PopoverHeaderInfo mode={props.mode} {...target} />
          {positionBroker.id !== primaryBroker.id && (
            <small style={{ display: 'block', whiteSpace: 'pre-line' }}>{accounts()}</small>
          )}
        </div>
      }
      quantity={quantity}
      lotSize={contractOf(press.tradingSymbol).LotSize || 1}
      onEdit={(text) => {
        const units = Number(text) || 0;
        if (isAllowed(units)) setQuantity(String(units));
      }}
      onModeKey={setMode}
    />
  );
};
