import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';

/** Why stops cannot act now, by who has found it; the newest last. */
const told = new Map<object, { text: string; brokerId: string }>();
let shown: { key: SnackbarKey; text: string } | undefined;

/** One notice for the whole page: the trader has one thing to do at a time. */
const draw = (): void => {
  const newest = [...told.values()].at(-1);
  if (newest?.text === shown?.text) return;
  if (shown) closeSnackbar(shown.key);
  if (!newest) {
    shown = undefined;
    return;
  }
  const { text, brokerId } = newest;
  // The one before may still be fading, and would count as this one's double.
  const options = { variant: 'error', brokerId, persist: true, preventDuplicate: false } as const;
  shown = { key: enqueueSnackbar(text, options), text };
};

/** The notice that a stop cannot act. It stays until everyone who has told of a cause has taken his back. */
export const createStandingNotice = () => {
  const teller = {};
  return {
    show: (text: string, brokerId: string): void => {
      told.delete(teller);
      told.set(teller, { text, brokerId });
      draw();
    },
    /** Whoever has told of it. */
    isUp: (): boolean => told.size > 0,
    takeDown: (): void => {
      if (told.delete(teller)) draw();
    },
  };
};
