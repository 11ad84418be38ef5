import type { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';
import { isMarketOpen } from '../../marketdata/page';
import { accountLabel, type BrokerAccount, now, perPage, timeToday, utcDay } from '../../model';
import { getStoredValue, setLocalStorageData } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import type { LimitKind } from '../records';
import { storedProfitLocks } from '../storedKeys';

/**
 * A stop loss above 0 locks a profit, a target below 0 ends what is left of a loss. The MTM begins anew every day, so one of an
 * earlier day is passed in the morning and would close the new positions at once. It acts once the MTM has stood before it
 * today.
 */
const isPassedInTheMorning = (kind: LimitKind, level: number): boolean =>
  kind === 'SL' ? level > 0 : level < 0;

/** What the limit of an account is known by: its id, below 0 for the target. */
const keyOf = ({ id }: Pick<BrokerAccount, 'id'>, kind: LimitKind): number => (kind === 'SL' ? id : -id);

interface ProfitLocks {
  /** By limit, the day on which the MTM last stood before it. */
  days: Record<string, string>;
  isLoaded: boolean;
  /** The notices of those that do not act yet. */
  told: Map<number, { level: number; notice: SnackbarKey }>;
}

/** The main process keeps them for the desktop program, whose page storage ends with the run. */
const load = async (locks: ProfitLocks): Promise<void> => {
  const bridge = ipcBridge();
  const kept = bridge
    ? await bridge.invoke('get-profit-locks').catch(() => ({}))
    : getStoredValue(storedProfitLocks);
  locks.days = { ...kept, ...locks.days };
  locks.isLoaded = true;
};

const keep = (key: number, { days }: ProfitLocks): void => {
  const bridge = ipcBridge();
  if (bridge) void bridge.invoke('keep-profit-lock', key, days[key]!);
  else setLocalStorageData(storedProfitLocks, days);
};

const locksOf = perPage(() => {
  const locks: ProfitLocks = { days: {}, isLoaded: false, told: new Map() };
  void load(locks);
  return locks;
});

const takeBack = ({ told }: ProfitLocks, key: number): void => {
  const last = told.get(key);
  if (last) closeSnackbar(last.notice);
  told.delete(key);
};

const tell = (locks: ProfitLocks, account: BrokerAccount, kind: LimitKind, level: number): void => {
  const key = keyOf(account, kind);
  if (locks.told.get(key)?.level === level) return;
  takeBack(locks, key);
  const brokerId = accountLabel(account);
  const side = kind === 'SL' ? 'above' : 'below';
  const text = `${brokerId}: the MTM ${kind} of ${level} lies ${side} today's MTM. It acts once the MTM has been ${side} it.`;
  const notice = enqueueSnackbar(text, { variant: 'warning', brokerId, persist: true });
  locks.told.set(key, { level, notice });
};

/** At the opening the page begins the day anew, at the latest. Until then its MTM may be that of the day before. */
export const hasDayBegun = (): boolean => now() >= timeToday('09:16:00 AM');

/** Notes that the MTM stands before a limit of the account today. */
export const lockProfit = (
  cache: QueryClient,
  account: Pick<BrokerAccount, 'id'>,
  kind: LimitKind,
  level: number,
): void => {
  const locks = locksOf(cache);
  const key = keyOf(account, kind);
  if (!isPassedInTheMorning(kind, level) || locks.days[key] === utcDay() || !isMarketOpen()) return;
  locks.days = { ...locks.days, [key]: utcDay() };
  keep(key, locks);
};

/** Whether a limit on the account's MTM would act today, by what it has stood at until now. */
export const mayAct = (
  cache: QueryClient,
  account: Pick<BrokerAccount, 'id'>,
  kind: LimitKind,
  level: number,
): boolean => !isPassedInTheMorning(kind, level) || locksOf(cache).days[keyOf(account, kind)] === utcDay();

/** Whether a limit on the account's MTM acts today. A lasting notice names one that does not. */
export const actsToday = (
  cache: QueryClient,
  account: BrokerAccount,
  kind: LimitKind,
  level: number,
  mtm: number,
): boolean => {
  const locks = locksOf(cache);
  const key = keyOf(account, kind);
  const isBefore = kind === 'SL' ? mtm > level : mtm < level;
  if (isBefore && hasDayBegun()) lockProfit(cache, account, kind, level);
  const acts = mayAct(cache, account, kind, level);
  if (acts) takeBack(locks, key);
  else if (locks.isLoaded && mtm !== 0) tell(locks, account, kind, level);
  return acts;
};
