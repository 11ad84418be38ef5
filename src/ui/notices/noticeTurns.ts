import { closeSnackbar, type SnackbarKey } from 'notistack';
import { useEffect, useEffectEvent, useState } from 'react';

const PLACES = 2;

interface Turn {
  id: SnackbarKey;
  text: string;
  /** The account that the notice is about; empty where it is about none. */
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

/** Notices that already show keep their places. Of the others, errors come first. */
const rankOf = ({ isShown, isError }: Waiting): number => (isShown ? 0 : isError ? 1 : 2);

const callNext = (): void => {
  const texts = line.filter((notice) => withText(notice.text)[0] === notice);
  for (const notice of texts.sort((one, other) => rankOf(one) - rankOf(other)).slice(0, PLACES)) {
    notice.isShown = true;
    const accounts = withText(notice.text).map(({ account }) => account);
    notice.show([...new Set(accounts)].filter(Boolean).join(', '));
  }
};

/** To be called as soon as a notice closes: the next one gets its room, and the same text can show anew. */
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

/** The accounts that a notice names, once it may show. A notice that stays open shows at once, and takes no place. */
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
