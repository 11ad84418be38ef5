import { closeSnackbar, type SnackbarKey } from 'notistack';
import { useEffect, useEffectEvent, useState } from 'react';

const PLACES = 2;

interface Turn {
  id: SnackbarKey;
  text: string;
  /** What the notice is about; empty where that is no account. */
  account: string;
  isError: boolean;
}

interface Waiting extends Turn {
  isShown?: boolean;
  show: (accounts: string | undefined) => void;
}

/** The notices that wait or show, the oldest first. Those with the same text are shown as one, with all their accounts. */
let line: readonly Waiting[] = [];

const withText = (text: string | undefined) => line.filter((notice) => notice.text === text);

/** What shows keeps its place, and an error waits for nothing but errors. */
const rankOf = ({ isShown, isError }: Waiting): number => (isShown ? 0 : isError ? 1 : 2);

const callNext = (): void => {
  const texts = line.filter((notice) => withText(notice.text)[0] === notice);
  for (const notice of texts.sort((one, other) => rankOf(one) - rankOf(other)).slice(0, PLACES)) {
    notice.isShown = true;
    const accounts = withText(notice.text).map(({ account }) => account);
    notice.show([...new Set(accounts)].filter(Boolean).join(', '));
  }
};

/** To be called as soon as a notice closes: it leaves its room to the next one, and what is said from now on shows anew. */
export const endTurn = (id: SnackbarKey | undefined): void => {
  const ended = withText(line.find((notice) => notice.id === id)?.text);
  if (ended.length === 0) return;
  line = line.filter((notice) => !ended.includes(notice));
  for (const notice of ended) {
    notice.show(undefined);
    if (notice.id !== id) closeSnackbar(notice.id);
  }
  callNext();
};

/** The accounts that a notice names, as soon as it may show. One that stays open shows at once, and takes no place. */
export const useTurn = (turn: Turn, staysOpen: boolean): string | undefined => {
  const [accounts, show] = useState(staysOpen ? turn.account : undefined);
  const join = useEffectEvent(() => {
    line = [...line, { ...turn, show }];
    callNext();
  });
  const { id } = turn;
  useEffect(() => {
    if (staysOpen) return;
    join();
    return () => endTurn(id);
  }, [id, staysOpen]);
  return accounts;
};
