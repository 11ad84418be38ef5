import { enqueueSnackbar, type OptionsObject } from 'notistack';

/** It outlives a reload of the window, and not the window. */
const ENTRY = 'noticesAfterReload';

type Notice = [text: string, options: OptionsObject];

const notices = (): Notice[] => JSON.parse(sessionStorage.getItem(ENTRY) ?? '[]');

const keep = (kept: readonly Notice[]): void => sessionStorage.setItem(ENTRY, JSON.stringify(kept));

/**
 * For a page that is about to go, and its notices with it: the next one shows this. With a key it takes the place of the last
 * one, and each page shows it until somebody closes it.
 */
export const tellAfterReload = (...notice: Notice): void => {
  const [, { key }] = notice;
  keep([...notices().filter(([, other]) => key === undefined || other.key !== key), notice]);
};

const forget = (text: string): void => keep(notices().filter(([each]) => each !== text));

/** Stays until the trader closes it, also when the page reloads, as it does once the night has ended its sessions. */
export const tellUntilClosed = (text: string, variant: 'warning' | 'error'): void => {
  const options = { variant, persist: true, preventDuplicate: true };
  tellAfterReload(text, options);
  enqueueSnackbar(text, { ...options, onClose: () => forget(text) });
};

export const showNoticesOfLastPage = (): void => {
  const shown = notices();
  keep(shown.filter(([, { key }]) => key !== undefined));
  for (const [text, options] of shown) enqueueSnackbar(text, { ...options, onClose: () => forget(text) });
};
