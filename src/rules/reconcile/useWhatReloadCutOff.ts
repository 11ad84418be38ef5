import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { type ActingLevel, goOnWithLastPage, useBrokerCredential } from '../../execution/page';
import { accountLabel, setting } from '../../model';
import { useUserSettings } from '../../shell/account/page';
import { showNoticesOfLastPage, tellAfterReload } from '../../ui/page';
import { isAnythingOpen } from '../armed/countArmed';
import type { DecidedLevel } from '../decidedLevels';
import { isPriceRuleLine, readDescriptions } from '../descriptions';
import { actingSpotLevel } from '../engines/spotWise';
import { actingRule } from '../engines/steps/ruleSteps';
import { useActingLimits } from '../engines/useLimitExit';
import { useCalendar, useChurning, usePairRules, useRatio } from '../ruleEntries';
import { actingPositionLevel } from '../ticks/followPositions';
import { accountsOf, tellAbout } from './family';
import { useSafeExit } from './useSafeExit';

/**
 * Takes up what a reload has cut off. This hook has to run before anything trades. A reload drops the orders that have
 * not left, and ends the price rules; a notice on the next page names these. The next page also goes on with the exits
 * that its accounts owe. Accounts that were being exited stay stopped until the user decides.
 */
export const useWhatReloadCutOff = (): void => {
  const cache = useQueryClient();
  const { takeOverAll } = useSafeExit();
  const actingLimit = useActingLimits();
  const { data: accounts } = useBrokerCredential();
  const { data: settings } = useUserSettings();
  // Who trades on paper may have no account.
  const isReady = Boolean(accounts?.data.length) || setting(settings, 'isPaperMode');
  // These hooks load the rules, and give each rule the mark by which an exit finds it.
  usePairRules();
  useChurning();
  useCalendar();
  useRatio();

  const takeUp = useEffectEvent(() => {
    for (const account of takeOverAll(accountsOf(cache)))
      tellAbout(account, 'error', `${accountLabel(account)} is the primary now: its exit has ended.`);
    goOnWithLastPage(cache, (place): ActingLevel => {
      const level = place as DecidedLevel;
      switch (level.at) {
        case 'position':
          return actingPositionLevel(cache, level);
        case 'spot':
          return actingSpotLevel(cache, level);
        case 'rule':
          return actingRule(cache, level);
        case 'MTM':
        case 'ATM':
          return actingLimit(level);
      }
    });
  });
  const nameRules = useEffectEvent(() => {
    const rules = isAnythingOpen(cache) ? readDescriptions(cache).filter(isPriceRuleLine) : [];
    const ended = `These rules have ended with the reload: ${rules.map(({ desc }) => desc).join('; ')}`;
    if (rules.length > 0) tellAfterReload(ended, { variant: 'warning', persist: true, key: ended });
  });
  useEffect(showNoticesOfLastPage, []);
  useEffect(() => {
    if (!isReady) return;
    takeUp();
    addEventListener('pagehide', nameRules);
    return () => removeEventListener('pagehide', nameRules);
  }, [isReady]);
};
