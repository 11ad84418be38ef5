import type { QueryClient } from '@tanstack/react-query';
import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';
import { isMarketOpen } from '../../marketdata/page';
import { accountLabel, type BrokerAccount, now, perPage, timeToday, utcDay } from '../../model';
import { getStoredValue, setLocalStorageData } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import { storedProfitLocks } from '../storedKeys';

/**
 * A stop loss above 0 locks a profit. The MTM begins anew every day, so one of an earlier day lies above it in the
 * morning and would close the new positions at once. It acts once the MTM has stood above it today.
 */

interface ProfitLocks {
  /** By account, the day on which the MTM last stood above such a stop loss. */
  days: Record<string, string>;
  isLoaded: boolean;
  /** The notices of the stop losses that do not act yet, by account. */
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

const keep = (accountId: number, { days }: ProfitLocks): void => {
  const bridge = ipcBridge();
  if (bridge) void bridge.invoke('keep-profit-lock', accountId, days[accountId]!);
  else setLocalStorageData(storedProfitLocks, days);
};

const locksOf = perPage(() => {
  const locks: ProfitLocks = { days: {}, isLoaded: false, told: new Map() };
  void load(locks);
  return locks;
});

const takeBack = ({ told }: ProfitLocks, accountId: number): void => {
  const last = told.get(accountId);
  if (last) closeSnackbar(last.notice);
  told.delete(accountId);
};

const tell = (locks: ProfitLocks, account: BrokerAccount, level: number): void => {
  if (locks.told.get(account.id)?.level === level) return;
  takeBack(locks, account.id);
  const brokerId = accountLabel(account);
  const text = `${brokerId}: the MTM SL of ${level} lies above today's MTM. It acts once the MTM has been above it.`;
  const notice = enqueueSnackbar(text, { variant: 'warning', brokerId, persist: true });
  locks.told.set(account.id, { level, notice });
};

/** At the opening the page begins the day anew, at the latest. Until then its MTM may be that of the day before. */
export const hasDayBegun = (): boolean => now() >= timeToday('09:16:00 AM');

/** Notes that the account's stop loss lies below its MTM today. */
export const lockProfit = (cache: QueryClient, { id }: Pick<BrokerAccount, 'id'>): void => {
  const locks = locksOf(cache);
  if (locks.days[id] === utcDay() || !isMarketOpen()) return;
  locks.days = { ...locks.days, [id]: utcDay() };
  keep(id, locks);
};

/** Whether a stop loss on the account's MTM acts today. A lasting notice names one that does not. */
export const actsToday = (
  cache: QueryClient,
  account: BrokerAccount,
  level: number,
  mtm: number,
): boolean => {
  const locks = locksOf(cache);
  if (level > 0 && mtm > level && hasDayBegun()) lockProfit(cache, account);
  const acts = !(level > 0) || locks.days[account.id] === utcDay();
  if (acts) takeBack(locks, account.id);
  else if (locks.isLoaded && mtm !== 0) tell(locks, account, level);
  return acts;
};
