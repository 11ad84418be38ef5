import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useAddAllPositions } from '../../../execution/page';
import { feedIndexIds, readQuote } from '../../../marketdata';
import { useContractQuote } from '../../../marketdata/page';
import { InstrumentIntervals, inPaise, now } from '../../../model';
import { useInstrumentStoreContext, usePositionStories, useWhenChanged } from '../../../model/page';
import { useSLTargetAtmData } from '../../ruleEntries';
import { useExitShare } from '../useExitShare';
import {
  changeAtmLevel,
  type ReachedAtmLevel,
  reachedAtmLevel,
  readAtmLevel,
  removeAtmLevels,
  trailAtmSl,
} from './atmLevels';

const useAtmIds = () => {
  const { atmPrice, strikePriceMapper } = useInstrumentStoreContext();
  const [callId = 0, putId = 0] = ['CE', 'PE'].map((type) => strikePriceMapper.get(`${atmPrice}${type}`));
  return { callId, putId };
};

const premiumOf = (call?: number, put?: number): number => (call && put ? inPaise(call + put) : 0);

/** Call and put of the selected contract's ATM strike together; 0 while unknown. */
export const useAtmPremium = (): number => {
  const { callId, putId } = useAtmIds();
  return premiumOf(useContractQuote(callId).data, useContractQuote(putId).data);
};

/** The same at the moment of asking, for whoever need not be drawn at every price. */
export const useAtmPremiumNow = (): (() => number) => {
  const cache = useQueryClient();
  const { callId, putId } = useAtmIds();
  return () => premiumOf(readQuote(cache, callId), readQuote(cache, putId));
};

/** Whether the ATM strike has followed the prices of this moment: after a jump it comes later than they do. */
export const useIsAtmNow = (): (() => boolean) => {
  const cache = useQueryClient();
  const { atmPrice, strikePriceMapper, thirdPartyBroker, instrumentName } = useInstrumentStoreContext();
  return () => {
    const interval = InstrumentIntervals[instrumentName] ?? 50;
    const nearest = (price: number) => Math.round(price / interval) * interval;
    const spot = readQuote(cache, feedIndexIds(thirdPartyBroker)[instrumentName] ?? 0) ?? 0;
    const [call, put] = ['CE', 'PE'].map((type) => {
      const id = strikePriceMapper.get(`${nearest(spot)}${type}`);
      return id ? readQuote(cache, id) : undefined;
    });
    return Boolean(call && put) && Math.abs(nearest(nearest(spot) + call! - put!) - atmPrice) < 1;
  };
};

/** Watches the stop loss and the target on the ATM straddle premium. */
export const useAtmLimits = (): void => {
  const cache = useQueryClient();
  const { primaryBroker, instrumentName } = useInstrumentStoreContext();
  const isLoaded = usePositionStories(primaryBroker.id).data !== undefined;
  const premium = useAtmPremium();
  const premiumNow = useAtmPremiumNow();
  const { mutateAsync: addAll } = useAddAllPositions();
  const exitShare = useExitShare();
  const isAtmNow = useIsAtmNow();
  useSLTargetAtmData('SL');
  useSLTargetAtmData('Target');

  const carryOut = async ({ kind, code, action, fraction }: ReachedAtmLevel, atmLTP: number) => {
    const logContext = {
      atmLTP,
      atmSlValue: readAtmLevel(cache, 'SL'),
      atmTargetValue: readAtmLevel(cache, 'Target'),
      quantity: code,
      message: `User Action Atm ${kind} Triggered`,
      executedAt: now(),
    };
    // Both go first: the next premium must not reach them again while the orders are on their way.
    removeAtmLevels(cache);
    const onlyBuySell = action === 'IE' ? instrumentName : undefined;
    const result = await (action === 'A'
      ? addAll({ logContext, addQty: fraction })
      : exitShare({ logContext, exitQty: fraction, onlyBuySell }));
    if (result === 'successful') enqueueSnackbar(`Atm ${kind} executed!`, { variant: 'success' });
  };

  const checkAtmSlTarget = () => {
    if (!isLoaded || !isAtmNow()) return;
    const present = premiumNow();
    const sl = readAtmLevel(cache, 'SL');
    const reached = reachedAtmLevel(present, sl, readAtmLevel(cache, 'Target'));
    if (reached) return void carryOut(reached, present);
    const trailed = trailAtmSl(sl, present);
    if (trailed) changeAtmLevel(cache, 'SL', trailed);
  };
  useWhenChanged([premium, isLoaded], checkAtmSlTarget);
};
