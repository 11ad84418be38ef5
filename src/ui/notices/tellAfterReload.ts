import { enqueueSnackbar, type OptionsObject } from 'notistack';

/** It outlives a reload of the window, and not the window. */
const ENTRY = 'noticesAfterReload';

type Notice = [text: string, options: OptionsObject];

const notices = (): Notice[] => JSON.parse(sessionStorage.getItem(ENTRY) ?? '[]');

/** For a page that is about to go, and its notices with it: the next one shows this. */
export const tellAfterReload = (...notice: Notice): void =>
  sessionStorage.setItem(ENTRY, JSON.stringify([...notices(), notice]));

const forget = (text: string): void =>
  sessionStorage.setItem(ENTRY, JSON.stringify(notices().filter(([each]) => each !== text)));

/** Stays until the trader closes it, also when the page reloads, as it does once the night has ended its sessions. */
export const tellUntilClosed = (text: string, variant: 'warning' | 'error'): void => {
  const options = { variant, persist: true, preventDuplicate: true };
  tellAfterReload(text, options);
  enqueueSnackbar(text, { ...options, onClose: () => forget(text) });
};

export const showNoticesOfLastPage = (): void => {
  for (const notice of notices()) enqueueSnackbar(...notice);
  sessionStorage.removeItem(ENTRY);
};
