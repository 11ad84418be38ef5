import { useTheme } from '@mui/material/styles';
import { useState } from 'react';
import { PositionLtp } from '../../execution/page';
import { type InstrumentId, readSymbol, type TradingSymbol } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { brand, green, orange, red } from '../../ui/page';
import { QuantityPopover } from '../quantity/QuantityPopover';
import { useContractDetails } from './useContractDetails';
import { useOrderQuantityFor } from './useOrderQuantityFor';

const tradeKeys = { '+': 'buy', '=': 'buy', F1: 'buy', '-': 'sell', F2: 'sell' } as const;
const shiftKeys = { F3: 'moveAway', F4: 'moveClose' } as const;

export type TradeMode = 'buy' | 'sell';
export type PositionMode = TradeMode | 'moveAway' | 'moveClose';

export const closedPositionKeys: Readonly<Record<string, TradeMode>> = tradeKeys;
export const openPositionKeys: Readonly<Record<string, PositionMode>> = { ...tradeKeys, ...shiftKeys };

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
  position: TradingSymbol;
  mode: Mode;
  modeKeys: Readonly<Record<string, Mode>>;
  setMode: (mode: Mode) => void;
  /** The option that the mode trades. */
  target: Option;
  /** At the shown account, and at no other. */
  isAlone?: boolean;
  /** Whether the user may type that many units. */
  isAllowed?: (quantity: number) => boolean;
  onConfirm: (quantity: number) => void;
  onClose: () => void;
}

/** Asks under a cell how many units of a position to trade or to move. */
export const PositionPopover = <Mode extends PositionMode>({
  position,
  target,
  isAlone = false,
  isAllowed = () => true,
  setMode,
  ...props
}: PositionPopoverProps<Mode>) => {
  const { primaryBroker, positionBroker } = useInstrumentStoreContext();
  const contractOf = useContractDetails();
  const orderQuantity = useOrderQuantityFor(position);
  const [quantity, setQuantity] = useState(String(orderQuantity || ''));
  return (
    <QuantityPopover
      {...props}
      colour={useModeColours()[props.mode]}
      header={
        <div>
          <PopoverHeaderInfo mode={props.mode} {...target} />
          {positionBroker.id !== primaryBroker.id && (
            <small style={{ display: 'block' }}>At {isAlone ? 'this account alone' : 'all accounts'}</small>
          )}
        </div>
      }
      quantity={quantity}
      lotSize={contractOf(position).LotSize || 1}
      onEdit={(text) => {
        const units = Number(text) || 0;
        if (isAllowed(units)) setQuantity(String(units));
      }}
      onModeKey={setMode}
    />
  );
};
