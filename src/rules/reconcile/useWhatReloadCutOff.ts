import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useEffect, useEffectEvent } from 'react';
import { unansweredExits } from '../../execution/page';
import { accountLabel } from '../../model';
import { accountsOf } from './family';
import type { ExitNote } from './safeExit';
import { useSafeExit } from './useSafeExit';

/** It outlives a reload of the window, and not the window. */
const ENTRY = 'cutOffByReload';

/** By account id. */
type CutOff = Record<number, { exits: string[]; safeExit?: ExitNote }>;

/** A reload ends the safe exits and drops the orders that have not left. The next page says so, and trades nothing. */
export const useWhatReloadCutOff = (): void => {
  const cache = useQueryClient();
  const safeExits = useSafeExit();
  const noteOf = useEffectEvent(safeExits.noteOf);
  const takeOver = useEffectEvent(safeExits.takeOver);
  useEffect(() => {
    const cutOff: CutOff = JSON.parse(sessionStorage.getItem(ENTRY) ?? '{}');
    sessionStorage.removeItem(ENTRY);
    const named: string[] = [];
    for (const account of accountsOf(cache)) {
      const { exits = [], safeExit } = cutOff[account.id] ?? {};
      if (safeExit) takeOver(account, safeExit);
      else if (exits.length > 0) named.push(`${accountLabel(account)}: ${exits.join(', ')}`);
    }
    // One for all: standing notices take the places of those that wait.
    const notice = `The reload has cut off these exits. Please check the positions. ${named.join('; ')}`;
    if (named.length > 0) enqueueSnackbar(notice, { variant: 'error', persist: true });

    const note = () => {
      const entries = accountsOf(cache).map((account) => [
        account.id,
        { exits: unansweredExits(cache, account.id), safeExit: noteOf(account) },
      ]);
      sessionStorage.setItem(ENTRY, JSON.stringify(Object.fromEntries(entries)));
    };
    addEventListener('pagehide', note);
    return () => removeEventListener('pagehide', note);
  }, [cache]);
};
