import type { QueryClient } from '@tanstack/react-query';
import { isMarketOpen } from '../../marketdata/page';
import { now, setting, type UserSettings, utcDay } from '../../model';
import { mtmSlTargetKey } from '../keys';
import type { LimitKind, MtmSlTargetRecord } from '../records';
import { wholeSteps } from '../trailingSteps';
import { changeMtmRecord, mtmLevelOf, storedMtmRecord } from './mtmRecords';
import { mtmSettingOf } from './saveMtmLimits';

/**
 * Puts the stored MTM limit into force, or else the level of the settings. Storage is left alone, so that the next
 * start of the page takes the settings as they are then.
 */
export const seedMtmLimitFromSettings = (
  cache: QueryClient,
  kind: LimitKind,
  settings: UserSettings,
): void => {
  const stored = storedMtmRecord(kind);
  const level = mtmLevelOf(stored?.value) ?? setting(settings, mtmSettingOf[kind]);
  cache.setQueryData(mtmSlTargetKey(kind), (present) => ({
    ...present,
    trailing: false,
    // A trailing stop loss goes on from its anchor.
    ...stored,
    value: level === null ? null : level.toFixed(2),
    qty: stored?.qty || '1',
    isManual: true,
  }));
};

/** Puts a limit into force only where the settings give a level, unless one has been set before. */
export const updateMTMPredefine = (
  cache: QueryClient,
  kind: LimitKind,
  settings: UserSettings,
  currentRecord: MtmSlTargetRecord | undefined,
): void => {
  if (setting(settings, mtmSettingOf[kind]) === null || currentRecord?.isManual) return;
  seedMtmLimitFromSettings(cache, kind, settings);
};

/** The MTM from which the next steps of a trailing stop loss count. Where it is unknown, the next known one counts. */
export const anchorsAt = (mtm = 0) => ({
  slAnchorMtm: mtm,
  highestMtmSeen: mtm,
  // Before the opening the MTM may be that of the day before.
  anchoredOn: isMarketOpen() ? utcDay() : undefined,
});

/**
 * What a new MTM changes in a trailing stop loss: for each whole step that a new high lies above the anchor, the
 * stop loss rises by the amount, as far as it stays below the MTM. It never falls.
 */
const trailMtmStopLoss = (
  record: MtmSlTargetRecord,
  stopLoss: number,
  mtm: number,
  settings: UserSettings,
): MtmSlTargetRecord | undefined => {
  if (!record.highestMtmSeen && !record.slAnchorMtm) return anchorsAt(mtm);
  // The MTM begins anew every day: measured from the high of an earlier day, the stop loss would follow no gain. The
  // new anchor is set only above 0: what the opening has cost and the morning brings back is no gain, and a stop loss
  // that followed it would close everything at the next dip.
  if (record.anchoredOn !== utcDay()) return mtm > 0 ? anchorsAt(mtm) : undefined;
  const high = record.highestMtmSeen ?? mtm;
  if (mtm <= high) return undefined;

  const step = setting(settings, 'trail_mtm_start_point');
  const amount = setting(settings, 'trail_mtm_amount');
  const anchor = record.slAnchorMtm ?? high;
  const steps = wholeSteps(mtm - anchor, step);
  // A stop loss at the MTM or above it would wait for a higher MTM, and stop no loss meanwhile.
  const stepsBelowMtm = wholeSteps(mtm - 0.01 - stopLoss, amount);
  return {
    value: (stopLoss + Math.min(steps, stepsBelowMtm) * amount).toFixed(2),
    highestMtmSeen: mtm,
    slAnchorMtm: anchor + steps * step,
    ...(steps > 0 && { lastTrailedAt: now() }),
  };
};

/** Lets the MTM stop loss follow a new MTM. Answers its new value when it has moved, else null. */
export const updateMtmTrailingStopLoss = (
  cache: QueryClient,
  currentStopLoss: number,
  mtm: number,
  settings: UserSettings,
): string | null => {
  const record = cache.getQueryData(mtmSlTargetKey('SL'));
  if (!record) return null;
  const held = Number.parseFloat(String(record.value));
  const changes = trailMtmStopLoss(record, Number.isNaN(held) ? currentStopLoss : held, mtm, settings);
  if (!changes) return null;
  changeMtmRecord(cache, 'SL', changes);
  return changes.lastTrailedAt ? String(changes.value) : null;
};
