import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useRef } from 'react';
import { mtmKey } from '../../execution';
import { useAddAllPositions, useExitAllPositions } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { isValidValue, now, type UserSettings, userSettingsKey } from '../../model';
import { useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import { useUpsertSettings } from '../../shell/account/page';
import { useRaiseExitFlag } from '../exitFlag';
import { generateId } from '../generateId';
import { mtmSlTargetKey } from '../keys';
import type { LimitKind } from '../records';
import { endRulesOfClosedBook } from '../resetRules';
import { isPausing, isSpentBy } from '../ticks/triedLevels';
import { useMtmData } from './mtmHooks';
import { changeMtmRecord } from './mtmRecords';
import { updateMTMPredefine, updateMtmTrailingStopLoss } from './mtmStopLoss';
import { type ReachedLimit, reachedLimit } from './reachedLimit';
import { mtmLimitState, NO_MTM_LIMITS, useSaveMtmLimits } from './saveMtmLimits';

/** The account service hears of a trailing stop loss no more often than this. */
const SAVE_INTERVAL = 30_000;

const kinds = ['SL', 'Target'] as const;

const recordOf = (cache: QueryClient, kind: LimitKind) => cache.getQueryData(mtmSlTargetKey(kind));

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

/** Places the orders that a reached limit asks for. */
const useLimitOrders = () => {
  const { mutate: addAll } = useAddAllPositions();
  const { mutateAsync: exitAll } = useExitAllPositions();
  const raiseExitFlag = useRaiseExitFlag();
  return async ({ fraction, letter, isFullExit }: ReachedLimit, logContext: LogContext): Promise<unknown> => {
    const quantity = Number(fraction);
    const onlyBuySell = ['B', 'S', 'L'].includes(letter) ? letter : undefined;
    const exit = { logContext, exitQty: quantity, onlyBuySell };
    if (letter === 'A') return addAll({ logContext, addQty: quantity });
    // No other rule may act on positions that are on their way out.
    if (isFullExit) raiseExitFlag();
    return exitAll(exit);
  };
};

/** Tests each new MTM of an account against the stop loss and the target on it, and lets the stop loss trail. */
export const useMtmLimitWatch = (accountId: number): void => {
  const cache = useQueryClient();
  const { data: mtmData } = useMtmData(accountId);
  const save = useSaveMtmLimits();
  const saving = useUpsertSettings();
  const placeOrders = useLimitOrders();
  const trailSavedAt = useRef(0);
  const { primaryBroker: primary } = useInstrumentStoreContext();

  const carryOut = async (reached: ReachedLimit, mtm: number) => {
    const exitId = generateId();
    const logContext = { ...logContextOf(cache, reached, mtm), exitId };
    mtmLimitState(cache).endings += 1;
    const before = kinds.map((kind) => recordOf(cache, kind));
    // The levels go first: the next MTM must not reach them again while the orders are on their way.
    for (const kind of kinds)
      changeMtmRecord(cache, kind, { value: null, isManual: true, qty: '1', trailing: false });
    const placed = placeOrders(reached, logContext);
    // Whatever becomes of the exit, no other rule opens anything. The limit itself stands until the book is closed.
    if (reached.isFullExit) void endRulesOfClosedBook(cache, { ...saving, isPending: true });
    const armAgain = () => {
      for (const [place, kind] of kinds.entries())
        if (before[place] && !recordOf(cache, kind)?.value) changeMtmRecord(cache, kind, before[place]);
    };
    const isArmed = () => isValidValue(recordOf(cache, reached.kind)?.value);
    const level = `the MTM ${reached.kind}`;
    const tried = { cache, primary, level, exitId, isPart: !reached.isFullExit, armAgain, isArmed };
    if (reached.letter !== 'A' && !(await isSpentBy(placed, tried))) return;
    if (await save(NO_MTM_LIMITS, 'SL and Target'))
      enqueueSnackbar(`MTM ${reached.kind} reached`, { variant: 'success' });
  };

  const trail = (stopLoss: number, mtm: number, settings: UserSettings) => {
    const moved = updateMtmTrailingStopLoss(cache, stopLoss, mtm, settings);
    if (!moved || now() - trailSavedAt.current < SAVE_INTERVAL) return;
    trailSavedAt.current = now();
    void save({ predefined_mtm_sl: Number(moved) });
  };

  const checkMtmSlTarget = () => {
    const mtm = cache.getQueryData(mtmKey(accountId))?.data ?? 0;
    const sl = recordOf(cache, 'SL');
    const settings = cache.getQueryData(userSettingsKey) ?? {};
    const reached = reachedLimit(mtm, sl, recordOf(cache, 'Target'));
    if (reached && isPausing(cache, `the MTM ${reached.kind}`)) return;
    if (reached) void carryOut(reached, mtm);
    else if (mtm !== 0 && sl?.trailing && isValidValue(sl.value)) trail(Number(sl.value), mtm, settings);
    for (const kind of kinds) updateMTMPredefine(cache, kind, settings, recordOf(cache, kind));
  };
  useWhenChanged([mtmData], checkMtmSlTarget);
};
