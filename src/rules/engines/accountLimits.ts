import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { type AccountSlTarget, accountSlTargetKey, mtmKey } from '../../execution';
import { isStopped } from '../../execution/page';
import { isMarketOpen } from '../../marketdata/page';
import { type BrokerAccount, now, primaryBrokerKey } from '../../model';
import { logWarn } from '../../shell/logging/page';
import { useAfterMtmRefresh } from '../mtm/mtmHooks';
import { type MtmLevels, nameWaitingLimits, waitingLimits } from '../mtm/waitingLimits';
import { familyAccounts, isTradingOnPaper, tellAbout } from '../reconcile/family';
import { useSafeExit } from '../reconcile/useSafeExit';
import type { LimitKind, SafeExitWishes } from '../records';
import { useMtmWindowFeeder, usePositionWindowFeeder } from './windowFeeders';

type StartExit = (account: BrokerAccount, wishes: SafeExitWishes) => void;

const levelsOf = ({ sl, target }: AccountSlTarget): MtmLevels => ({
  SL: Number(sl) || undefined,
  Target: Number(target) || undefined,
});

/** Which limit the MTM has passed. A limit of 0 is off, and an MTM of 0 is unknown. */
export const limitHit = (mtm: number, { sl, target }: AccountSlTarget): LimitKind | undefined => {
  if (!mtm) return undefined;
  if (Number(sl) && mtm < Number(sl)) return 'SL';
  return Number(target) && mtm > Number(target) ? 'Target' : undefined;
};

/** Which of its own limits an account's MTM has passed today. */
export const passedOwnLimit = (cache: QueryClient, account: BrokerAccount): LimitKind | undefined => {
  const limits = cache.getQueryData(accountSlTargetKey(account.id)) ?? {};
  const waiting = waitingLimits(cache, account, levelsOf(limits));
  return limitHit(cache.getQueryData(mtmKey(account.id))?.data ?? 0, {
    sl: waiting.includes('SL') ? null : limits.sl,
    target: waiting.includes('Target') ? null : limits.target,
  });
};

const checkAccount = (cache: QueryClient, account: BrokerAccount, executeSafeExit: StartExit): void => {
  const { id, interactiveUserId: user } = account;
  const mtmValue = cache.getQueryData(mtmKey(id))?.data ?? 0;
  const sltarget = cache.getQueryData(accountSlTargetKey(id)) ?? {};
  if (!mtmValue) return;
  nameWaitingLimits(cache, account, levelsOf(sltarget));
  const hit = passedOwnLimit(cache, account);
  if (!hit || isStopped(cache, id)) return;

  cache.setQueryData(accountSlTargetKey(id), { sl: null, target: null });
  executeSafeExit(account, { clearSlTarget: true, switchOffWhenFlat: true });
  const message = `Exit from broker ${hit} Triggered ${user}`;
  logWarn(message, { sltarget, mtmValue, message, executedAt: now() });
  tellAbout(account, 'success', `${hit} Triggered for ${user}`);
};

export const checkAccountLimits = (cache: QueryClient, executeSafeExit: StartExit): void => {
  // On paper the MTM of the real accounts stands still at its last value.
  if (isTradingOnPaper(cache) || !isMarketOpen()) return;
  for (const account of familyAccounts(cache, cache.getQueryData(primaryBrokerKey)?.id)) {
    try {
      checkAccount(cache, account, executeSafeExit);
    } catch (failure) {
      console.error(`Error updating broker ${account.id} or exiting:`, failure);
    }
  }
};

/** Exits a family account whose MTM has passed its own stop loss or target, and feeds the positions and MTM windows. */
export const useBrokerMtmSlTargetExit = (): void => {
  const cache = useQueryClient();
  const { executeSafeExit } = useSafeExit();
  useAfterMtmRefresh(() => checkAccountLimits(cache, executeSafeExit));
  usePositionWindowFeeder();
  useMtmWindowFeeder();
};
