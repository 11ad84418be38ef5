import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useEffectEvent, useRef } from 'react';
import { isLeaving, mtmKey } from '../../execution';
import { useAddAllPositions, useExitAddSelectedPosition, useExitAllPositions } from '../../execution/page';
import { catchErrors, type LogContext } from '../../gateway';
import {
  isValidValue,
  now,
  type PositionsStoryRow,
  pause,
  positionsStoryKey,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { useWhenChanged } from '../../model/page';
import { type MtmQtyCode, mtmSlTargetKey } from '../../rules';
import {
  changeMtmRecord,
  clearMtmLimit,
  handleResetActiveRules,
  updateMTMPredefine,
  updateMtmTrailingStopLoss,
  useMtmData,
} from '../../rules/page';
import { useUpsertSettings } from '../../shell/account/page';
import { useRaiseExitFlag } from '../../trading/page';
import { isOnItsSide, type MtmLimitKind, type ReachedLimit, reachedLimit, readLevel } from './mtmLimits';

const settingOf = { SL: 'predefined_mtm_sl', Target: 'predefined_mtm_target' } as const;

const complaintAbout = (what: string) =>
  `Failed to load settings. Please check ${what} values of your positions and MTM.`;

/** The account service hears of a trailing stop loss no more often than this. */
const SAVE_INTERVAL = 30_000;

const LOOK_AGAIN = 250;

const refusals = {
  SL: 'SL should be less then current MTM',
  Target: 'Target should be greater than current MTM',
};

/** Watches an account's MTM, and changes the stop loss and the target on it. */
export const useMtmLimits = (accountId: number) => {
  const cache = useQueryClient();
  const { data: mtmData } = useMtmData(accountId);
  /** At this moment: a level is saved seconds after it was typed. */
  const currentMtm = () => cache.getQueryData(mtmKey(accountId))?.data ?? 0;
  const { mutateAsync: upsert } = useUpsertSettings();
  const { mutate: exitAll } = useExitAllPositions();
  const { mutate: addAll } = useAddAllPositions();
  const { exit: exitSelected } = useExitAddSelectedPosition();
  const raiseExitFlag = useRaiseExitFlag();
  const trailSavedAt = useRef(0);
  const lastSave = useRef(Promise.resolve(true));
  /** How many limits have been reached. */
  const reachedCount = useRef(0);

  const send = async (changes: UserSettings, complaint?: string): Promise<boolean> => {
    try {
      cache.setQueryData(userSettingsKey, await upsert(changes));
      return true;
    } catch (failure) {
      const { message = '' } = catchErrors(failure);
      enqueueSnackbar(`Save Settings failed. ${message}`, { variant: 'error' });
      if (complaint) enqueueSnackbar(complaint, { variant: 'error' });
      return false;
    }
  };

  /**
   * Answers whether the account service has taken the change. It gets one after the other: a late answer to an
   * earlier one must not bring back a level that has been cleared since.
   */
  const save = (changes: UserSettings, complaint?: string): Promise<boolean> => {
    lastSave.current = lastSave.current.then(() => send(changes, complaint));
    return lastSave.current;
  };

  const clear = async (kind: MtmLimitKind): Promise<boolean> => {
    const isSaved = await save({ [settingOf[kind]]: null }, complaintAbout(kind));
    if (isSaved) clearMtmLimit(cache, kind);
    return isSaved;
  };

  /** Sets the level that the text names, or none for an empty text. */
  const saveLevel = async (kind: MtmLimitKind, text: string): Promise<'saved' | 'failed' | 'refused'> => {
    if (text.trim() === '') return (await clear(kind)) ? 'saved' : 'failed';
    const level = readLevel(text);
    const mtm = currentMtm();
    if (level === undefined || !isOnItsSide(kind, level, mtm)) {
      enqueueSnackbar(refusals[kind], { variant: 'error' });
      return 'refused';
    }
    const countBefore = reachedCount.current;
    if (!(await save({ [settingOf[kind]]: level }, complaintAbout(kind)))) return 'failed';
    // The positions are on their way out: a new level would have them closed a second time.
    if (reachedCount.current !== countBefore) return 'failed';
    const anchors = kind === 'SL' ? { slAnchorMtm: mtm, highestMtmSeen: mtm } : {};
    changeMtmRecord(cache, kind, { value: String(level), isManual: true, ...anchors });
    return 'saved';
  };

  const chooseCode = (kind: MtmLimitKind, qty: MtmQtyCode) =>
    changeMtmRecord(cache, kind, { isManual: true, qty });

  const toggleTrailing = () => {
    const mtm = currentMtm();
    const trailing = !cache.getQueryData(mtmSlTargetKey('SL'))?.trailing;
    changeMtmRecord(cache, 'SL', { trailing, slAnchorMtm: mtm, highestMtmSeen: mtm });
  };

  /** The positions that their own stop loss or another exit is closing at the moment. */
  const leavingPositions = () =>
    (cache.getQueryData(positionsStoryKey(accountId))?.data ?? []).filter((row) =>
      isLeaving(cache, accountId, row),
    );

  /** Closes those of the positions whose own exit has come to nothing. */
  const exitWhatStays = async (leaving: PositionsStoryRow[], logContext: LogContext) => {
    const symbols = new Set(leaving.map(({ tradingSymbol }) => tradingSymbol));
    while (leavingPositions().some(({ tradingSymbol }) => symbols.has(tradingSymbol)))
      await pause(LOOK_AGAIN);
    const story = cache.getQueryData(positionsStoryKey(accountId))?.data ?? [];
    const staying = story.filter((row) => row.netQuantity !== 0 && symbols.has(row.tradingSymbol));
    if (staying.length === 0) return;
    exitSelected.mutate({ tradingSymbols: staying.map(({ tradingSymbol }) => tradingSymbol), logContext });
  };

  const carryOut = async ({ kind, code, fraction, letter, isFullExit }: ReachedLimit, mtm: number) => {
    const sl = cache.getQueryData(mtmSlTargetKey('SL'));
    const target = cache.getQueryData(mtmSlTargetKey('Target'));
    reachedCount.current += 1;
    // The levels go first: the next MTM must not reach them again while the orders are on their way.
    for (const each of ['SL', 'Target'] as const) {
      changeMtmRecord(cache, each, { value: null, isManual: true, qty: '1', trailing: false });
    }
    const logContext = {
      mtm,
      mtmSlValue: sl?.value,
      mtmTargetValue: target?.value,
      quantityToExecute: code,
      quantityType: letter,
      quantity: fraction,
      ltpQuote: mtm,
      message: `User Action Mtm ${kind} Triggered`,
      executedAt: now(),
    };
    const leaving = leavingPositions();
    const quantity = Number(fraction);
    const onlyBuySell = ['B', 'S', 'L'].includes(letter) ? letter : undefined;
    if (letter === 'A') addAll({ logContext, addQty: quantity });
    else exitAll({ logContext, exitQty: quantity, onlyBuySell, exceptLeaving: true });

    // No other rule may act on positions that are on their way out. The levels at the account service go below.
    if (isFullExit) {
      if (leaving.length > 0) void exitWhatStays(leaving, logContext);
      raiseExitFlag();
      void handleResetActiveRules(cache, true, upsert, true);
    }
    const nothing = { predefined_mtm_sl: null, predefined_mtm_target: null };
    if (await save(nothing, complaintAbout('SL and Target'))) {
      enqueueSnackbar(`MTM ${kind} reached`, { variant: 'success' });
    }
  };

  const trail = (stopLoss: number, mtm: number, settings: UserSettings) => {
    const moved = updateMtmTrailingStopLoss(cache, stopLoss, mtm, settings);
    if (!moved || now() - trailSavedAt.current < SAVE_INTERVAL) return;
    trailSavedAt.current = now();
    void save({ predefined_mtm_sl: Number(moved) });
  };

  const checkMtmSlTarget = useEffectEvent(() => {
    const mtm = currentMtm();
    // As they stand now: the card may not have been drawn since the last change.
    const sl = cache.getQueryData(mtmSlTargetKey('SL'));
    const target = cache.getQueryData(mtmSlTargetKey('Target'));
    const settings = cache.getQueryData(userSettingsKey) ?? {};
    const reached = reachedLimit(mtm, sl, target);
    if (reached) void carryOut(reached, mtm);
    else if (mtm !== 0 && sl?.trailing && isValidValue(sl.value)) trail(Number(sl.value), mtm, settings);
    for (const kind of ['SL', 'Target'] as const) {
      updateMTMPredefine(cache, kind, settings, cache.getQueryData(mtmSlTargetKey(kind)));
    }
  });
  // Each new MTM is tested once.
  useWhenChanged([mtmData], () => checkMtmSlTarget());

  return { mtm: mtmData?.data ?? 0, saveLevel, chooseCode, toggleTrailing };
};
