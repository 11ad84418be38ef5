import { closeSnackbar, enqueueSnackbar, type SnackbarKey } from 'notistack';

/** There is one for the whole page, and what was told last holds. */
let standing: { key: SnackbarKey; teller: object } | undefined;

/** The notice that prices are missing. It stays until its teller takes it down: without prices no stop fires. */
export const createStandingNotice = () => {
  const teller = {};
  const close = () => {
    if (standing) closeSnackbar(standing.key);
    standing = undefined;
  };
  return {
    show: (text: string, brokerId: string): void => {
      close();
      // The one before may still be fading, and would count as this one's double.
      const options = { variant: 'error', brokerId, persist: true, preventDuplicate: false } as const;
      standing = { key: enqueueSnackbar(text, options), teller };
    },
    /** Whoever has told of it. */
    isUp: (): boolean => standing !== undefined,
    takeDown: (): void => {
      if (standing?.teller === teller) close();
    },
  };
};
