import { setting } from '../model';
import { getStoredValue, removeLocalStorageData, setLocalStorageData, storedEntries } from '../model/page';
import type { UserSettings } from '../model/user/records';
import { tellAfterReload } from '../ui/page';
import { removeStoredRules } from './resetRules';
import { storedRulesAside, storedRulesMode, type TradingMode } from './storedKeys';

const notices: Record<TradingMode, string> = {
  paper:
    'The account has been switched to paper trading elsewhere. Live positions are not watched: their stop losses, targets and rules wait until it is switched back',
  live: 'The account has been switched to live trading elsewhere. The stop losses, targets and rules of paper trading wait until it is switched back',
};

const putAside = (mode: TradingMode): void => {
  const before = storedEntries();
  removeStoredRules();
  const removed = before.filter(([entry]) => getStoredValue(entry) === null);
  // Written even where there are no rules: the accounts' own limits wait as well, and every page has to say so.
  setLocalStorageData(storedRulesAside(mode), removed);
};

const takeBack = (mode: TradingMode): void => {
  for (const [entry, value] of getStoredValue(storedRulesAside(mode)) ?? [])
    setLocalStorageData(entry, value);
  removeLocalStorageData(storedRulesAside(mode));
};

/**
 * Lets a page begin with the rules of its trading mode, and puts those of the other mode aside. Another copy of the
 * program may have switched the account since the rules were stored here, and what was tried on paper must not close
 * live positions.
 */
export const beginWithRulesOfMode = (settings: UserSettings): void => {
  const mode = setting(settings, 'isPaperMode') ? 'paper' : 'live';
  const former = getStoredValue(storedRulesMode) ?? mode;
  setLocalStorageData(storedRulesMode, mode);
  if (former !== mode) putAside(former);
  takeBack(mode);
  // Every page says it for as long as a live stop loss waits.
  const isUnwatched = mode === 'paper' && getStoredValue(storedRulesAside('live')) !== null;
  if (former !== mode || isUnwatched) tellAfterReload(notices[mode], { variant: 'warning', persist: true });
};
