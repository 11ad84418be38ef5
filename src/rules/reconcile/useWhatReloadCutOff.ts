import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { exitsUnderWay, useBrokerCredential } from '../../execution/page';
import { accountLabel } from '../../model';
import { showNoticesOfLastPage, tellAfterReload } from '../../ui/page';
import { isAnythingOpen } from '../armed/countArmed';
import { isPriceRuleLine, readDescriptions } from '../descriptions';
import { type CutOffFollower, followersLeft, followOn } from '../ticks/familyExits';
import { accountsOf, tellAbout } from './family';
import type { ExitWishes } from './safeExit';
import { useSafeExit, wishesOfSafeExits } from './useSafeExit';

/** They outlive a reload of the window, and not the window. */
const ENTRY = 'safeExitsCutOff';
const FOLLOWERS = 'familyExitsCutOff';

/**
 * A reload ends the safe exits and drops the orders that have not left, and with it end the price rules. The next page
 * resumes none of them by itself: it keeps the accounts stopped until the user decides, and names the rest. Only a level
 * of the trader's goes on being tried until the family has followed it.
 */
export const useWhatReloadCutOff = (): void => {
  const cache = useQueryClient();
  const { takeOver } = useSafeExit();
  const { data: accounts } = useBrokerCredential();
  const areLoaded = Boolean(accounts?.data.length);

  const takeUp = useEffectEvent(() => {
    const cutOff: Record<number, ExitWishes> = JSON.parse(sessionStorage.getItem(ENTRY) ?? '{}');
    sessionStorage.removeItem(ENTRY);
    for (const account of accountsOf(cache)) {
      const wishes = cutOff[account.id];
      if (wishes && account.role !== 'primary') takeOver(account, wishes);
      else if (wishes)
        tellAbout(account, 'error', `${accountLabel(account)} is the primary now: its exit has ended.`);
    }
    const followers: CutOffFollower[] = JSON.parse(sessionStorage.getItem(FOLLOWERS) ?? '[]');
    sessionStorage.removeItem(FOLLOWERS);
    for (const follower of followers) void followOn(cache, follower);
  });
  const keep = useEffectEvent(() => {
    sessionStorage.setItem(ENTRY, JSON.stringify(wishesOfSafeExits(cache)));
    sessionStorage.setItem(FOLLOWERS, JSON.stringify(followersLeft(cache)));
    const exits = accountsOf(cache).flatMap((account) => {
      const orders = exitsUnderWay(cache, account);
      return orders.length > 0 ? `${accountLabel(account)}: ${orders.join(', ')}` : [];
    });
    // One for all: standing notices take the places of those that wait.
    const notice = `These exits were not confirmed before the reload. Please check the positions. ${exits.join('; ')}`;
    if (exits.length > 0) tellAfterReload(notice, { variant: 'error', persist: true });
    const rules = isAnythingOpen(cache) ? readDescriptions(cache).filter(isPriceRuleLine) : [];
    const ended = `These rules have ended with the reload: ${rules.map(({ desc }) => desc).join('; ')}`;
    if (rules.length > 0) tellAfterReload(ended, { variant: 'warning', persist: true });
  });
  // Who trades on paper may have no account.
  useEffect(showNoticesOfLastPage, []);
  useEffect(() => {
    if (!areLoaded) return;
    takeUp();
    addEventListener('pagehide', keep);
    return () => removeEventListener('pagehide', keep);
  }, [areLoaded]);
};
