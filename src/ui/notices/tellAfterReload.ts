import { closeSnackbar, enqueueSnackbar, type OptionsObject, type SnackbarKey } from 'notistack';
import { getStoredEmail, isSameUser } from '../../model/page';

/** This entry outlives a reload of the window, but not the window itself. */
const ENTRY = 'noticesAfterReload';

/** This entry holds the e-mail of the user whom the notices concern, once he has signed out. */
const OWNER = 'noticesOf';

type Notice = [text: string, options: OptionsObject];

const notices = (): Notice[] => JSON.parse(sessionStorage.getItem(ENTRY) ?? '[]');

const keep = (kept: readonly Notice[]): void => sessionStorage.setItem(ENTRY, JSON.stringify(kept));

/**
 * Leaves a notice to the next page, because this one is about to go, and its notices with it. A notice with a key
 * replaces the last one that had this key, and each page shows it until somebody closes it.
 */
export const tellAfterReload = (...notice: Notice): void => {
  const [, { key }] = notice;
  keep([...notices().filter(([, other]) => key === undefined || other.key !== key), notice]);
};

const forget = (text: string): void => keep(notices().filter(([each]) => each !== text));

/** Shows a notice until the trader closes it, also over reloads, such as after the night has ended the sessions. */
export const tellUntilClosed = (text: string, variant: 'warning' | 'error'): void => {
  const options = { variant, persist: true, key: text };
  tellAfterReload(text, { ...options, fromIpc: true });
  enqueueSnackbar(text, { ...options, onClose: () => forget(text) });
};

/** The notices of the last page that this page has shown. */
let shownKeys: SnackbarKey[] = [];

/** Notes whom the notices concern before he signs out: he may stay at the login page, or sign in again. */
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
  const lasting = shown.filter(([, { key }]) => key !== undefined);
  keep(lasting.map(([text, options]) => [text, { ...options, fromIpc: true }]));
  shownKeys = shown.map(([text, options]) =>
    enqueueSnackbar(text, { ...options, onClose: () => forget(text) }),
  );
};
