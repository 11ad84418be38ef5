import { closeSnackbar, enqueueSnackbar, type OptionsObject, type SnackbarKey } from 'notistack';
import { getStoredEmail, isSameUser } from '../../model/page';

/** It outlives a reload of the window, and not the window. */
const ENTRY = 'noticesAfterReload';

/** Whom they concern, once he has signed out. */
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

/** Those of the last page that this one has shown. */
let shownKeys: SnackbarKey[] = [];

/** Notices outlast a sign-out: whom they concern may stay at the login page, or sign in again. */
export const keepNoticesOf = (email: string): void => {
  if (email) sessionStorage.setItem(OWNER, email);
};

const dropNoticesOfOthers = (user: string): void => {
  const owner = sessionStorage.getItem(OWNER) ?? user;
  sessionStorage.removeItem(OWNER);
  if (isSameUser(owner, user)) return;
  keep([]);
  for (const key of shownKeys) closeSnackbar(key);
};

/** To be called by each page, and once more when somebody has signed in there. */
export const showNoticesOfLastPage = (): void => {
  const user = getStoredEmail();
  if (user) dropNoticesOfOthers(user);
  const shown = notices();
  keep(shown.filter(([, { key }]) => key !== undefined));
  shownKeys = shown.map(([text, options]) =>
    enqueueSnackbar(text, { ...options, onClose: () => forget(text) }),
  );
};
