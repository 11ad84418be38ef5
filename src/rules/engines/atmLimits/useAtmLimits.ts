import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useAddAllPositions } from '../../../execution/page';
import { isMarketOpen } from '../../../marketdata/page';
import { now } from '../../../model';
import { useInstrumentStoreContext, usePositionStories } from '../../../model/page';
import { useSLTargetAtmData } from '../../ruleEntries';
import { isActing } from '../../ticks/triedLevels';
import { useLimitExit } from '../useLimitExit';
import {
  atmLevelInForce,
  changeAtmLevel,
  type ReachedAtmLevel,
  reachedAtmLevel,
  readAtmLevel,
  removeAtmLevel,
  trailAtmSl,
} from './atmLevels';
import { useAtmWatch, useSettledAtmPremium } from './atmPremium';

/** Watches the stop loss and the target on the ATM straddle premium. */
export const useAtmLimits = (): void => {
  const cache = useQueryClient();
  const { primaryBroker, instrumentName } = useInstrumentStoreContext();
  const isLoaded = usePositionStories(primaryBroker.id).data !== undefined;
  const premiumNow = useSettledAtmPremium();
  const { mutate: addAll } = useAddAllPositions();
  const exitByLimit = useLimitExit();
  useSLTargetAtmData('SL');
  useSLTargetAtmData('Target');

  /** The other level stands, unless everything is closed. */
  const end = ({ kind }: ReachedAtmLevel): void => {
    removeAtmLevel(cache, kind);
    enqueueSnackbar(`Atm ${kind} executed!`, { variant: 'success' });
  };

  const carryOut = (reached: ReachedAtmLevel, atmLTP: number): void => {
    const { kind, code, action, fraction } = reached;
    const logContext = {
      atmLTP,
      atmSlValue: readAtmLevel(cache, 'SL'),
      atmTargetValue: readAtmLevel(cache, 'Target'),
      quantity: code,
      message: `User Action Atm ${kind} Triggered`,
      executedAt: now(),
    };
    if (action === 'A') {
      end(reached);
      return void addAll({ logContext, addQty: fraction });
    }
    const levelNow = () => readAtmLevel(cache, kind)?.value;
    const level = levelNow();
    exitByLimit({
      level: `the ATM ${kind}`,
      logContext,
      exitQty: fraction,
      onlyBuySell: action === 'IE' ? instrumentName : undefined,
      isArmed: () => Boolean(levelNow()),
      // Meanwhile the trader may have set another one.
      end: () => levelNow() === level && end(reached),
    });
  };

  useAtmWatch(() => {
    if (!isLoaded || !isMarketOpen()) return;
    const premium = premiumNow();
    const sl = atmLevelInForce(cache, 'SL');
    const reached = reachedAtmLevel(premium, sl, atmLevelInForce(cache, 'Target'));
    if (!reached) {
      const trailed = trailAtmSl(sl, premium);
      if (trailed) changeAtmLevel(cache, 'SL', trailed);
    } else if (!isActing(cache, `the ATM ${reached.kind}`)) carryOut(reached, premium);
  });
};
