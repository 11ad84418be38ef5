import { closeSnackbar, enqueueSnackbar, type OptionsObject } from 'notistack';

/** It outlives a reload of the window, and not the window. */
const ENTRY = 'noticesAfterReload';

/** Who was signed in when they were told. */
const OWNER = 'noticesOf';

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

/** They outlast a sign-out, for whom they concern may stay at the login page. */
export const noteWhoseNotices = (email: string): void => {
  if (email) sessionStorage.setItem(OWNER, email);
};

/** To be called when somebody has signed in: another user's notices are none of his business. */
export const dropNoticesOfOthers = (email: string): void => {
  const owner = sessionStorage.getItem(OWNER) ?? email;
  sessionStorage.removeItem(OWNER);
  if (owner.trim().toLowerCase() === email.trim().toLowerCase()) return;
  sessionStorage.removeItem(ENTRY);
  closeSnackbar();
};
