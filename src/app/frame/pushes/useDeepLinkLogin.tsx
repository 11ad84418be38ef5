import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { storedAccessToken, storedEmail } from '../../../model';
import {
  deleteMtmDatabase,
  getStoredEmail,
  getUserData,
  isSameUser,
  setLocalStorageData,
} from '../../../model/page';
import { userDataKey } from '../../../model/user/keys';
import { askAccountService } from '../../../shell/account/page';
import { CommonDialog } from '../../../ui/page';
import { forgetUser } from '../startupLoad';

interface LinkedUser {
  access_token: string;
  email: string;
  /** Who is signed in when the link comes. */
  present?: string;
}

/** The token that a "pavona" link brings; nothing when it brings none. The link is a key and is never printed. */
const tokenOfLink = (link: string): string | null => {
  const address = link.replace('pavona', 'https');
  if (URL.canParse(address)) return new URL(address).searchParams.get('access_token');
  console.error('Invalid URL:', new TypeError('The link is no address.'));
  return null;
};

const wordsOf = ({ email, present }: LinkedUser) => {
  const asks = 'A link asks to sign in this user.';
  if (isSameUser(email, present))
    return {
      title: 'Sign in again?',
      content: `${asks} You stay signed in, and the page reloads: price rules and timed exits end.`,
      confirmLabel: 'Sign in again',
    };
  const warning = 'If that is not your account, its owner gets every broker login that you enter.';
  if (!present) return { title: 'Sign in?', content: `${asks} ${warning}`, confirmLabel: 'Sign in' };
  return {
    title: 'Switch user?',
    content: `${asks} ${warning} You are signed out, and your rules, stop losses and targets on this computer are deleted.`,
    cancelLabel: 'Stay signed in',
    confirmLabel: 'Switch user',
  };
};

/** Signs in the user of a "pavona" link. Any web page can open such a link, so the trader is asked first. */
export const useDeepLinkLogin = (preloadAPI: () => Promise<void>) => {
  const cache = useQueryClient();
  const [asked, setAsked] = useState<LinkedUser>();
  const [isOpen, setIsOpen] = useState(false);

  const handleDeepLink = async (link: string): Promise<void> => {
    const access_token = tokenOfLink(link);
    if (!access_token) return;
    const reply = await askAccountService('userPreload', access_token).catch(() => null);
    const email = reply?.user_data?.email;
    if (!email) return;
    const present = getStoredEmail() || cache.getQueryData(userDataKey)?.data.email;
    setAsked({ access_token, email, present: getUserData().access_token && present });
    setIsOpen(true);
  };

  const signIn = async ({ access_token, email, present }: LinkedUser) => {
    setIsOpen(false);
    const isAnother = !isSameUser(email, present);
    // The former user's rules would trade on the new user's accounts.
    if (isAnother) forgetUser(cache);
    setLocalStorageData(storedAccessToken, access_token);
    setLocalStorageData(storedEmail, email);
    await preloadAPI();
    // The history holds the former user's notices, too. Without the reload, nothing of the new user would show.
    if (isAnother)
      await deleteMtmDatabase().catch((error) => console.error('The history is not deleted:', error));
    location.reload();
  };

  const question = asked && (
    <CommonDialog
      {...wordsOf(asked)}
      subject={asked.email}
      open={isOpen}
      onClose={() => setIsOpen(false)}
      // With this colour, Enter does not press the button that signs in.
      confirmColor="error"
      onConfirm={() => signIn(asked)}
    />
  );
  return { handleDeepLink, question };
};
