import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useEffect } from 'react';
import { mtmKey } from '../../execution';
import { accountsToLogIn, useBrokerCredential } from '../../execution/page';
import { isMarketOpen } from '../../marketdata/page';
import { type BrokerAccount, now, perPage, primaryBrokerKey, takesPart } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import type { AccountChange } from '../../shell/account';
import { logInfo } from '../../shell/logging/page';
import { useAfterMtmRefresh } from '../mtm/mtmHooks';
import { actsToday, nameWaiting } from '../mtm/mtmOfToday';
import { accountById, accountsOf, isTradingOnPaper } from '../reconcile/family';
import {
  clearMtmMultiplierRules,
  mtmMultiplierRules,
  percentOf,
  type Reach,
  reachOf,
  removeMtmMultiplierRule,
  toOptionalNumber,
  useIsTradingOnPaper,
} from '../reconcile/mtmMultiplierRules';
import {
  type LogInAccount,
  type SaveAccount,
  useLogInAccount,
  useSaveAccount,
} from '../reconcile/saveAccount';
import { useSafeExit } from '../reconcile/useSafeExit';
import type { MtmMultiplierRule, SafeExitWishes } from '../records';

interface RulePage {
  cache: QueryClient;
  saveAccount: SaveAccount;
  logInAccount: LogInAccount;
  executeSafeExit(account: BrokerAccount, wishes: SafeExitWishes): void;
}

const changeOf = (rule: MtmMultiplierRule, account: BrokerAccount): AccountChange => {
  const multiplier = toOptionalNumber(rule.secondaryMultiplier);
  const enables = rule.actionType === 'ENABLE_AND_SET_MULTIPLIER' && !takesPart(account);
  return {
    id: account.id,
    ...(enables && { copyTradeStatus: 1 }),
    ...(multiplier !== undefined && { multiplier }),
    nifty_multiplier: rule.customNifty ? (toOptionalNumber(rule.niftyMultiplier) ?? null) : null,
    sensex_multiplier: rule.customSensex ? (toOptionalNumber(rule.sensexMultiplier) ?? null) : null,
  };
};

const summaryOf = ({ multiplier, nifty_multiplier: nifty, sensex_multiplier: sensex }: AccountChange) =>
  [multiplier ?? [], nifty === null ? [] : `Nifty: ${nifty}`, sensex === null ? [] : `Sensex: ${sensex}`]
    .flat()
    .join(', ');

/** Logs in an account that was off, as its session may have ended. Answers whether that works without the user. */
const logInEnabled = ({ cache, logInAccount }: RulePage, { id }: BrokerAccount): boolean => {
  const [account] = accountsToLogIn(accountsOf(cache).filter((each) => each.id === id));
  if (!account) return false;
  void logInAccount(account);
  return true;
};

/** Carries the rule out and says in words what it has done, and what is left to the user. */
const applySecondaryBrokerRuleAction = async (
  page: RulePage,
  rule: MtmMultiplierRule,
  account: BrokerAccount,
  name: string,
): Promise<{ done: string; toDo?: string }> => {
  if (rule.actionType === 'EXIT_ALL') {
    page.executeSafeExit(account, { switchOffWhenFlat: true });
    return { done: `Exited all positions and disabled ${name}` };
  }
  const change = changeOf(rule, account);
  await page.saveAccount(change);
  const isLeftToUser = change.copyTradeStatus === 1 && !logInEnabled(page, account);
  return {
    done:
      rule.actionType === 'ENABLE_AND_SET_MULTIPLIER'
        ? `Enabled ${name} & set multiplier to ${summaryOf(change)}`
        : `Set ${name} multiplier to ${summaryOf(change)}`,
    ...(isLeftToUser && { toDo: 'If its session has ended, only you can log it in: generate its token' }),
  };
};

const fire = async (page: RulePage, rule: MtmMultiplierRule, mtm: number, { current, target }: Reach) => {
  const secondaryBrokerId = Number(rule.secondaryBrokerId);
  const account = accountById(page.cache, secondaryBrokerId);
  const name =
    account?.interactiveUserId ||
    account?.marketUserId ||
    account?.brokerName ||
    rule.secondaryBrokerName ||
    `Broker #${secondaryBrokerId}`;
  const reached = `(Primary MTM ${current} reached target ${target})`;
  try {
    if (!account) throw new Error(`${name} is not in the list of accounts.`);
    const { done, toDo } = await applySecondaryBrokerRuleAction(page, rule, account, name);
    const notice = `MTM Rule Triggered & Removed: ${done} ${reached}`;
    if (toDo) enqueueSnackbar(`${notice}. ${toDo}`, { variant: 'warning' });
    else enqueueSnackbar(notice, { variant: 'success' });
  } catch (failure) {
    console.error('Failed to execute secondary broker rule action:', failure);
    enqueueSnackbar(`MTM Rule could not be applied to ${name} and is removed ${reached}`, {
      variant: 'error',
    });
    return;
  }
  const primaryMargin = Number(rule.primaryMargin) || 0;
  logInfo('MTM Multiplier Rule Executed and Removed', {
    ruleId: rule.id,
    secondaryBrokerId,
    actionType: rule.actionType ?? 'SET_MULTIPLIER',
    secondaryMultiplier: toOptionalNumber(rule.secondaryMultiplier),
    currentMtm: mtm,
    primaryMargin,
    currentMtmPercentage: percentOf(mtm, primaryMargin),
    reachType: rule.reachType ?? 'PERCENT',
    targetDisplay: target,
    timestamp: new Date(now()).toISOString(),
  });
};

const waitingText = (rule: MtmMultiplierRule): string => {
  const side = rule.direction === 'ABOVE' ? 'below' : 'above';
  const level = `the level ${reachOf(rule, 0)?.target} of the MTM rule for ${rule.secondaryBrokerName}`;
  return `Today's MTM has not been ${side} ${level}. The rule acts once it has.`;
};

/** The list is read anew after each action: the next pass, or the user, may have changed it meanwhile. */
export const runMtmMultiplierRules = async (page: RulePage): Promise<void> => {
  const { cache } = page;
  const primaryId = cache.getQueryData(primaryBrokerKey)?.id;
  // An MTM of 0 is an unknown one, and before the opening it is that of the day before.
  const mtm = primaryId && isMarketOpen() ? Number(cache.getQueryData(mtmKey(primaryId))?.data) : 0;
  if (!primaryId || !mtm) return;
  const isWaiting = (rule: MtmMultiplierRule) =>
    !actsToday(cache, primaryId, (value) => reachOf(rule, value) !== undefined);
  nameWaiting(cache, 'MTM rules', mtmMultiplierRules(cache).filter(isWaiting).map(waitingText));
  while (!isTradingOnPaper(cache) && accountsOf(cache).length > 1) {
    const rule = mtmMultiplierRules(cache).find((listed) => reachOf(listed, mtm) && !isWaiting(listed));
    if (!rule) return;
    removeMtmMultiplierRule(cache, rule);
    await fire(page, rule, mtm, reachOf(rule, mtm)!);
  }
};

/** The accounts and the trading mode for which the rules were made. */
interface Trading {
  primaryId: number;
  isPaper: boolean;
  /** Nothing while the accounts are not loaded. */
  accountCount: number | undefined;
}

/** Kept by page, not in the hook: accounts are changed on another screen, while the runner is not mounted. */
const tradingOn = perPage((): { last?: Trading } => ({}));

const clearOutdatedRules = (cache: QueryClient, before: Trading, after: Trading): void => {
  const clear = (reason: string, log?: string, context?: object) => {
    const removedRulesCount = clearMtmMultiplierRules(cache);
    if (removedRulesCount === 0) return;
    enqueueSnackbar(`${reason}: active MTM rules have been removed.`, { variant: 'info' });
    if (log) logInfo(`Active MTM Multiplier rules removed due to ${log}`, { ...context, removedRulesCount });
  };
  // The paper account has an id of its own, so the mode is asked first.
  if (before.isPaper !== after.isPaper) {
    clear('Trading mode switched', 'trading mode switch', {
      fromPaper: before.isPaper,
      toPaper: after.isPaper,
    });
  } else if (before.primaryId !== after.primaryId) {
    const ids = { previousPrimaryBrokerId: before.primaryId, newPrimaryBrokerId: after.primaryId };
    clear('Primary account changed', 'primary account change', ids);
  } else if ((before.accountCount ?? 0) > 1 && (after.accountCount ?? 2) <= 1) {
    clear('Secondary brokers unavailable');
  }
};

/** Changes how family accounts copy when the primary's MTM reaches the levels of the user's rules. */
export const useMtmMultiplierRuleRunner = (): void => {
  const cache = useQueryClient();
  const page = {
    cache,
    saveAccount: useSaveAccount(),
    logInAccount: useLogInAccount(),
    executeSafeExit: useSafeExit().executeSafeExit,
  };
  const primaryId = useInstrumentStoreContext().primaryBroker.id;
  const isPaper = useIsTradingOnPaper();
  const accountCount = useBrokerCredential().data?.data.length;

  useEffect(() => {
    const trading = { primaryId, isPaper, accountCount };
    const known = tradingOn(cache);
    clearOutdatedRules(cache, known.last ?? trading, trading);
    known.last = trading;
  }, [cache, primaryId, isPaper, accountCount]);
  useAfterMtmRefresh(() => void runMtmMultiplierRules(page));
};
