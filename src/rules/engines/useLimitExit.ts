import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { mtmKey } from '../../execution';
import { type ActingLevel, useExitAllPositions } from '../../execution/page';
import type { LogContext } from '../../gateway';
import { primaryBrokerKey, userSettingsKey } from '../../model';
import { exitByStoredLevel, type LimitLevel } from '../decidedLevels';
import { mtmSlTargetKey } from '../keys';
import { changeMtmRecord } from '../mtm/mtmRecords';
import { MTM_LIMITS, mtmSettingOf, useSaveMtmLimits } from '../mtm/saveMtmLimits';
import type { LimitKind, MtmSlTargetRecord } from '../records';
import { hasOpenedAnew } from '../resetRules';
import { readAtmLevel, removeAtmLevel } from './atmLimits/atmLevels';
import { useAtmPremiumNow } from './atmLimits/atmPremium';
import { useBookExit } from './useBookExit';

export const limitName = ({ at, kind }: Pick<LimitLevel, 'at' | 'kind'>): string => `the ${at} ${kind}`;

const REACHED: MtmSlTargetRecord = { value: null, isManual: true, qty: '1', trailing: false };

/** Ends an MTM limit that has acted; after a full exit also the other one, which has nothing left to watch. */
export const endMtmLimit = async (
  cache: QueryClient,
  save: ReturnType<typeof useSaveMtmLimits>,
  { kind, isFullExit }: Pick<LimitLevel, 'kind' | 'isFullExit'>,
): Promise<void> => {
  const ended = isFullExit ? MTM_LIMITS : [kind];
  for (const each of ended) changeMtmRecord(cache, each, REACHED);
  const settings = Object.fromEntries(ended.map((each) => [mtmSettingOf[each], null]));
  // The limits are cleared in the cache as well, so that the reset after a full exit finds nothing left to clear.
  cache.setQueryData(userSettingsKey, (present) => present && { ...present, ...settings });
  // Said first: the account service may take long to save that, or fail.
  enqueueSnackbar(`MTM ${kind} reached`, { variant: 'success' });
  await save(settings, ended.join(' and '));
};

/** Ends an ATM limit that has acted. The other one stands, unless everything is closed. */
export const endAtmLimit = (cache: QueryClient, kind: LimitKind): void => {
  removeAtmLevel(cache, kind);
  enqueueSnackbar(`Atm ${kind} executed!`, { variant: 'success' });
};

export const useActingLimits = () => {
  const cache = useQueryClient();
  const followBookExit = useBookExit();
  const save = useSaveMtmLimits();
  const premiumNow = useAtmPremiumNow();
  return (level: LimitLevel): ActingLevel => {
    const { at, kind, value, qty, isFullExit } = level;
    const recordNow = () =>
      at === 'MTM' ? cache.getQueryData(mtmSlTargetKey(kind)) : readAtmLevel(cache, kind);
    const isWanted = () => {
      const present = recordNow();
      // On a new page the limit may come from the settings only a moment later.
      if (present?.value === undefined) return at === 'MTM';
      return Number(present.value) === Number(value) && (present.qty ?? qty) === (qty ?? present.qty);
    };
    const isTargetReached = () => {
      const mtm = cache.getQueryData(mtmKey(cache.getQueryData(primaryBrokerKey)?.id ?? 0))?.data;
      return at === 'MTM' ? Number(mtm) >= Number(value) : premiumNow() > 0 && premiumNow() <= Number(value);
    };
    const end = async (isPaid: Promise<boolean>) => {
      if (!(await isPaid)) return;
      // If the trader has opened anything meanwhile, the other limit stands to watch it.
      const ended = { kind, isFullExit: isFullExit && !hasOpenedAnew(cache) };
      if (at === 'MTM' && (isFullExit || isWanted())) void endMtmLimit(cache, save, ended);
      // A limit that the trader has set meanwhile stands.
      else if (at === 'ATM' && isWanted()) endAtmLimit(cache, kind);
    };
    const settle = (isPaid: Promise<boolean>, isResumed = false) => {
      void end(isPaid);
      if (isFullExit) void followBookExit(isPaid, isPaid, isResumed);
    };
    return { isWanted, isReached: kind === 'Target' ? isTargetReached : undefined, settle };
  };
};

interface LimitExit {
  level: LimitLevel;
  logContext: LogContext;
  /** The fraction of each position. */
  exitQty: number;
  /** "B", "S", "L" or the only underlying that is exited. */
  onlyBuySell?: string;
}

/** Exits by a limit on the whole book. Its record stands until the exit has closed all that it had to close. */
export const useLimitExit = () => {
  const cache = useQueryClient();
  const { mutateAsync: exitAll } = useExitAllPositions();
  const actingLimit = useActingLimits();
  return ({ level, logContext, ...size }: LimitExit): void =>
    void exitByStoredLevel(cache, { name: limitName(level), level }, actingLimit(level), (exitId) =>
      exitAll({ ...size, logContext, exitId }),
    );
};
