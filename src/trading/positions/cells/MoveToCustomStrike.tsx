import { enqueueSnackbar } from 'notistack';
import { useEffect, useState } from 'react';
import { PositionLtp } from '../../../execution/page';
import { atStrike, InstrumentIntervals, originalInstrumentIntervals, setting } from '../../../model';
import {
  getExchangeId,
  getStoredValue,
  setLocalStorageData,
  useInstrumentStoreContext,
} from '../../../model/page';
import { type MovedStrike, storedMovedStrike } from '../../../orderupdates';
import { useIsExitTriggred } from '../../../rules/page';
import { useUserSettings } from '../../../shell/account/page';
import type { PositionActions } from '../../records';
import { directionOf } from '../positionLegs';
import { SelectAutocomplete, type SelectOptions } from '../SelectAutocomplete';
import { usePause } from '../usePause';
import { usePositionOrders } from '../usePositionOrders';
import { QuantityButtons } from './QuantityButtons';
import { useQuantityButtons } from './useQuantityButtons';
import type { PositionCellProps } from './whenSeen';

const STRIKES_EACH_WAY = 20;

/** The strikes on both sides of the position, without its own. */
const strikesAround = (strike: number, interval: number): SelectOptions<number>[] => {
  const steps = Array.from({ length: 2 * STRIKES_EACH_WAY + 1 }, (_, place) => place - STRIKES_EACH_WAY);
  const strikes = interval ? steps.filter(Boolean).map((step) => strike + step * interval) : [];
  return [{ options: strikes.map((value) => ({ value, text: String(value) })) }];
};

/** The strike that was chosen last, or the one that lies the settings' number of strikes further from the money. */
const firstChoice = (position: PositionActions, interval: number, steps: number): MovedStrike | null => {
  const stored = getStoredValue(storedMovedStrike(position.tradingSymbol));
  if (stored || !interval) return stored;
  const outwards = position.derivativeType === 'CE' ? 1 : -1;
  const strike = Number(position.strikePrice) + outwards * steps * interval;
  const symbol = atStrike(position.tradingSymbol, strike);
  const known = position.moveToStrikes.find(({ tradingSymbol }) => tradingSymbol === symbol);
  return { strike, instId: known?.instrumentId ?? 0 };
};

/**
 * Makes the feed send the price of the chosen strike, if it does not follow that strike for the position anyway. Does
 * so again after a new market login, which forgets the strike.
 */
const usePricedTarget = ({ tradingSymbol, moveToStrikes }: PositionActions, choice: MovedStrike | null) => {
  const { customStrikePriceMapper, setCustomStrikePriceMapper } = useInstrumentStoreContext();
  const id = choice?.instId;
  const isFollowed = moveToStrikes.some(({ instrumentId }) => instrumentId === id);
  const target = choice && id && !isFollowed && atStrike(tradingSymbol, Number(choice.strike));
  const isMissing = Boolean(target && !customStrikePriceMapper.has(target));
  useEffect(() => {
    if (isMissing && target && id) setCustomStrikePriceMapper((known) => new Map(known).set(target, id));
  }, [isMissing, target, id, setCustomStrikePriceMapper]);
};

/** Moves a position to a strike that the user chooses. */
export const MoveToCustomStrike = ({ data: { actions } }: PositionCellProps) => {
  const { data: settings } = useUserSettings();
  const { data: isExitTriggred = false } = useIsExitTriggred();
  const { thirdPartyBroker } = useInstrumentStoreContext();
  const { shift } = usePositionOrders();

  const { tradingSymbol, instrument, tableType } = actions;
  const pause = usePause(`Move ${tradingSymbol}`);
  const intervals = setting(settings, 'moveToOrginalInterval')
    ? originalInstrumentIntervals
    : InstrumentIntervals;
  const interval = intervals[instrument] ?? 0;
  const [choice, setChoice] = useState(() =>
    firstChoice(actions, interval, setting(settings, 'initial_move_to')),
  );
  usePricedTarget(actions, choice);

  const chooseMoveToStrike = async (strike: number) => {
    const target = atStrike(tradingSymbol, strike);
    const instId = (await getExchangeId(target, thirdPartyBroker)) ?? 0;
    setLocalStorageData(storedMovedStrike(tradingSymbol), { instId, strike });
    setChoice({ instId, strike });
  };

  const move = (quantity: number) => {
    if (!choice) {
      enqueueSnackbar('Please select a strike price to move to.', { variant: 'warning' });
      return;
    }
    if (!pause.begin(setting(settings, 'order_action_cooldown'))) return;
    const target = atStrike(tradingSymbol, Number(choice.strike));
    shift({
      position: actions,
      direction: directionOf(tradingSymbol, target),
      target,
      quantity,
      logContext: {
        message: `User Action Move To Custom Strike ${tableType}`,
        toStrikePrice: choice.strike,
      },
    });
  };
  const isLocked = isExitTriggred || pause.isPaused;
  const buttons = useQuantityButtons(actions, move, {
    usual: isLocked || (!choice && !setting(settings, 'isLotWisePositions')),
    part: isLocked || !choice,
    whole: isLocked || !choice,
  });
  return (
    <>
      <span className="price">
        <PositionLtp value={{ tradingSymbol, instrumentId: choice?.instId ?? 0 }} />
      </span>
      <SelectAutocomplete
        label={`Strike to move ${tradingSymbol} to`}
        value={choice && Number(choice.strike)}
        text={String(choice?.strike ?? '')}
        groups={() => strikesAround(Number(actions.strikePrice), interval)}
        onChange={chooseMoveToStrike}
      />
      <QuantityButtons action="Move To" buttons={buttons} />
    </>
  );
};
