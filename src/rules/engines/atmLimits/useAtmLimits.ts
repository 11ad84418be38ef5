import { useQueryClient } from '@tanstack/react-query';
import { isActing, useAddAllPositions } from '../../../execution/page';
import { isMarketOpen } from '../../../marketdata/page';
import { now } from '../../../model';
import { useInstrumentStoreContext, usePositionStories } from '../../../model/page';
import type { LimitKind } from '../../records';
import { useSLTargetAtmData } from '../../ruleEntries';
import { endAtmLimit, limitName, useLimitExit } from '../useLimitExit';
import {
  atmLevelInForce,
  changeAtmLevel,
  type ReachedAtmLevel,
  reachedAtmLevel,
  readAtmLevel,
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
      endAtmLimit(cache, kind);
      return void addAll({ logContext, addQty: fraction });
    }
    const onlyBuySell = action === 'IE' ? instrumentName : undefined;
    const isFullExit = fraction === 1 && !onlyBuySell;
    const { value, qty } = readAtmLevel(cache, kind) ?? {};
    exitByLimit({
      level: { at: 'ATM', kind, value, qty, isFullExit },
      logContext,
      exitQty: fraction,
      onlyBuySell,
    });
  };

  const isAtmActing = (kind: LimitKind) => isActing(cache, limitName({ at: 'ATM', kind }));
  useAtmWatch(() => {
    if (!isLoaded) return;
    const premium = premiumNow();
    const sl = isAtmActing('SL') ? null : atmLevelInForce(cache, 'SL');
    const reached = reachedAtmLevel(premium, sl, atmLevelInForce(cache, 'Target'));
    if (!reached) {
      const trailed = trailAtmSl(sl, premium);
      if (trailed) changeAtmLevel(cache, 'SL', trailed);
    } else if (!isAtmActing(reached.kind)) carryOut(reached, premium);
  }, isMarketOpen);
};
