import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { mtmKey } from '../../execution';
import { isActing, useAddAllPositions } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { isMarketOpen } from '../../marketdata/page';
import { type BrokerAccount, isValidValue, now, type UserSettings, userSettingsKey } from '../../model';
import { useWhenChanged } from '../../model/page';
import { endMtmLimit, limitName, useLimitExit } from '../engines/useLimitExit';
import { mtmSlTargetKey } from '../keys';
import type { LimitKind } from '../records';
import { useAfterMtmRefresh, useMtmData } from './mtmHooks';
import { updateMTMPredefine, updateMtmTrailingStopLoss } from './mtmStopLoss';
import { type ReachedLimit, reachedLimit } from './reachedLimit';
import { MTM_LIMITS, noteEnding, saveStepLater, useSaveMtmLimits } from './saveMtmLimits';
import { nameWaitingLimits, primaryLevels } from './waitingLimits';

const recordOf = (cache: QueryClient, kind: LimitKind) => cache.getQueryData(mtmSlTargetKey(kind));

const isMtmActing = (cache: QueryClient, kind: LimitKind) => isActing(cache, limitName({ at: 'MTM', kind }));

const logContextOf = (
  cache: QueryClient,
  { kind, code, fraction, letter }: ReachedLimit,
  mtm: number,
): LogContext => ({
  mtm,
  mtmSlValue: recordOf(cache, 'SL')?.value,
  mtmTargetValue: recordOf(cache, 'Target')?.value,
  quantityToExecute: code,
  quantityType: letter,
  quantity: fraction,
  ltpQuote: mtm,
  message: `User Action Mtm ${kind} Triggered`,
  executedAt: now(),
});

/** Tests each new MTM of an account against the stop loss and the target on it, and lets the stop loss trail. */
export const useMtmLimitWatch = (primary: BrokerAccount): void => {
  const cache = useQueryClient();
  const { data: mtmData } = useMtmData(primary.id);
  const save = useSaveMtmLimits();
  const { mutate: addAll } = useAddAllPositions();
  const exitByLimit = useLimitExit();

  const carryOut = (reached: ReachedLimit, mtm: number): void => {
    const { kind, fraction, letter, isFullExit } = reached;
    const logContext = logContextOf(cache, reached, mtm);
    noteEnding(cache, isFullExit ? MTM_LIMITS : [kind]);
    if (letter === 'A') {
      void endMtmLimit(cache, save, reached);
      return void addAll({ logContext, addQty: Number(fraction) });
    }
    const record = recordOf(cache, kind);
    exitByLimit({
      level: { at: 'MTM', kind, value: record?.value, qty: record?.qty, isFullExit },
      logContext,
      exitQty: Number(fraction),
      onlyBuySell: ['B', 'S', 'L'].includes(letter) ? letter : undefined,
    });
  };

  const trail = (stopLoss: number, mtm: number, settings: UserSettings) => {
    const moved = updateMtmTrailingStopLoss(cache, stopLoss, mtm, settings);
    if (moved) saveStepLater(cache, save);
  };

  const testLimits = (settings: UserSettings) => {
    const mtm = cache.getQueryData(mtmKey(primary.id))?.data ?? 0;
    // An MTM of 0 is one that is not known.
    if (mtm === 0) return;
    const waiting = nameWaitingLimits(cache, primary, primaryLevels(cache));
    const inForce = (kind: LimitKind) => (waiting.includes(kind) ? undefined : recordOf(cache, kind));
    const sl = isMtmActing(cache, 'SL') ? undefined : inForce('SL');
    const reached = reachedLimit(mtm, sl, inForce('Target'));
    if (!reached) {
      if (sl?.trailing && isValidValue(sl.value)) trail(Number(sl.value), mtm, settings);
    } else if (!isMtmActing(cache, reached.kind)) carryOut(reached, mtm);
  };

  const checkMtmSlTarget = () => {
    const settings = cache.getQueryData(userSettingsKey) ?? {};
    if (isMarketOpen()) testLimits(settings);
    for (const kind of MTM_LIMITS) updateMTMPredefine(cache, kind, settings, recordOf(cache, kind));
  };
  useWhenChanged([mtmData], checkMtmSlTarget);
  // The market may open, and a pause end, while the MTM stands still.
  useAfterMtmRefresh(checkMtmSlTarget);
};
