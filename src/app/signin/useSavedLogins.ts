import { useEffect, useEffectEvent, useState } from 'react';
import { now } from '../../model';
import { ipcBridge } from '../../shell/bridge/page';
import { encipherLogin, isSameEmail, readSavedLogins, type SavedLogin } from './savedLogins';

const without = (logins: readonly SavedLogin[], email: string): SavedLogin[] =>
  logins.filter((login) => !isSameEmail(login.email, email));

/**
 * The logins that the desktop program remembers, the newest first; none in a plain browser. `onLoaded` gets the newest
 * one when the screen opens.
 */
export const useSavedLogins = (onLoaded: (newest: SavedLogin) => void) => {
  const [savedLogins, setSavedLogins] = useState<readonly SavedLogin[]>([]);

  const load = useEffectEvent(async () => {
    const logins = readSavedLogins(await ipcBridge()?.invoke('get-pavona-saved'));
    setSavedLogins(logins);
    if (logins[0]) onLoaded(logins[0]);
  });
  useEffect(() => void load(), []);

  const remember = (email: string, password: string): void => {
    const login = { email, password, updatedAt: now() };
    setSavedLogins((logins) => [login, ...without(logins, email)]);
    void ipcBridge()?.invoke('pavona-saved', { action: 'save', email, data: encipherLogin(login) });
  };

  const forget = (email: string): void => {
    setSavedLogins((logins) => without(logins, email));
    void ipcBridge()?.invoke('pavona-saved', { action: 'delete', email });
  };

  /** Answers false when the login is still in the file; it then stays in the list, too. */
  const remove = async (email: string): Promise<boolean> => {
    const isRemoved = await ipcBridge()?.invoke('pavona-saved', { action: 'delete', email });
    if (isRemoved) setSavedLogins((logins) => without(logins, email));
    return isRemoved === true;
  };
  return { savedLogins, remember, forget, remove };
};
