import { PositionLtp } from '../../../execution/page';
import {
  atStrike,
  type InstrumentId,
  InstrumentIntervals,
  readSymbol,
  type TradingSymbol,
} from '../../../model';
import { useIsExitTriggred } from '../../../rules/page';
import type { PositionActions } from '../../records';
import type { ShiftDirection } from '../positionLegs';
import { useOrderDelay } from '../usePause';
import { usePositionOrders } from '../usePositionOrders';
import { QuantityButtons } from './QuantityButtons';
import { useQuantityButtons } from './useQuantityButtons';
import type { PositionCellProps } from './whenSeen';

interface ShiftTarget {
  /** Empty if there is no strike in that direction. */
  tradingSymbol: TradingSymbol;
  instrumentId?: InstrumentId;
}

interface ShiftCellProps {
  position: PositionActions;
  direction: ShiftDirection;
  target: ShiftTarget;
}

/** Moves a position to another strike, whose price it shows. */
const ShiftCell = ({ position, direction, target }: ShiftCellProps) => {
  const { data: isExitTriggred = false } = useIsExitTriggred();
  const { shift } = usePositionOrders();
  const delay = useOrderDelay(`Move ${position.tradingSymbol} to ${target.tradingSymbol}`);

  const { type, strike } = readSymbol(target.tradingSymbol);
  const placeStrikeShift = (quantity: number) => {
    if (!delay.begin()) return;
    const logContext = {
      message: `User Action Move ${direction} ${position.tableType}`,
      ...(direction === 'Away'
        ? { awayStrikePrice: String(strike) }
        : { closeAwayTradingSymbol: target.tradingSymbol }),
    };
    shift({ position, direction, target: target.tradingSymbol, quantity, logContext });
  };
  const buttons = useQuantityButtons(position, placeStrikeShift, {
    usual: isExitTriggred,
    part: isExitTriggred,
    whole: isExitTriggred || delay.isPaused,
  });
  return (
    <>
      <span className="price" title={target.tradingSymbol && `${strike} ${type}`}>
        <PositionLtp value={{ ...target, instrumentId: target.instrumentId ?? 0 }} />
      </span>
      <QuantityButtons action={`Move ${direction}`} buttons={buttons} />
    </>
  );
};

export const MoveAway = ({ data: { actions } }: PositionCellProps) => {
  const target = {
    tradingSymbol: actions.moveAwayTradingSymbol ?? '',
    instrumentId: actions.moveAwayInstrumentId,
  };
  return <ShiftCell position={actions} direction="Away" target={target} />;
};

export const MoveClose = ({ data: { actions } }: PositionCellProps) => {
  const target = {
    tradingSymbol: actions.closeAwayTradingSymbol ?? '',
    instrumentId: actions.closeAwayInstrumentId,
  };
  return <ShiftCell position={actions} direction="Close" target={target} />;
};

/** The option two strikes away, by the interval that the user steps by. */
const twoStrikesFrom = (position: PositionActions, direction: ShiftDirection): ShiftTarget => {
  const points = 2 * (InstrumentIntervals[position.instrument] ?? 0);
  if (!points) return { tradingSymbol: '' };
  const isUpwards = (position.derivativeType === 'CE') === (direction === 'Away');
  const strike = Number(position.strikePrice) + (isUpwards ? points : -points);
  const tradingSymbol = atStrike(position.tradingSymbol, strike);
  return position.moveToStrikes.find((known) => known.tradingSymbol === tradingSymbol) ?? { tradingSymbol };
};

export const MoveTwoAway = ({ data: { actions } }: PositionCellProps) => (
  <ShiftCell position={actions} direction="Away" target={twoStrikesFrom(actions, 'Away')} />
);

export const MoveTwoClose = ({ data: { actions } }: PositionCellProps) => (
  <ShiftCell position={actions} direction="Close" target={twoStrikesFrom(actions, 'Close')} />
);
