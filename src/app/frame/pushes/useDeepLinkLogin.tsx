import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { storedAccessToken, storedEmail } from '../../../model';
import { getStoredEmail, getUserData, setLocalStorageData } from '../../../model/page';
import { userDataKey } from '../../../model/user/keys';
import { askAccountService } from '../../../shell/account/page';
import { CommonDialog } from '../../../ui/page';
import { forgetUser } from '../startupLoad';

interface LinkedUser {
  access_token: string;
  email: string;
}

/** The token that a "pavona" link brings; nothing when it brings none. The link is a key and is never printed. */
const tokenOfLink = (link: string): string | null => {
  const address = link.replace('pavona', 'https');
  if (URL.canParse(address)) return new URL(address).searchParams.get('access_token');
  console.error('Invalid URL:', new TypeError('The link is no address.'));
  return null;
};

const isSameUser = (one: string, other: string): boolean =>
  one.trim().toLowerCase() === other.trim().toLowerCase();

/**
 * Signs in the user of a "pavona" link. Any web page can open such a link, so before it puts another user in
 * the place of the one who is signed in, that one is asked.
 */
export const useDeepLinkLogin = (preloadAPI: () => Promise<void>) => {
  const cache = useQueryClient();
  const [asked, setAsked] = useState<LinkedUser | null>(null);

  const signIn = async ({ access_token, email }: LinkedUser) => {
    setLocalStorageData(storedAccessToken, access_token);
    setLocalStorageData(storedEmail, email);
    await preloadAPI();
    location.reload();
  };

  const handleDeepLink = async (link: string): Promise<void> => {
    const access_token = tokenOfLink(link);
    if (!access_token) return;
    const reply = await askAccountService('userPreload', access_token).catch(() => null);
    if (!reply) return;
    const user = { access_token, email: reply.user_data?.email ?? '' };
    const present = getStoredEmail() || cache.getQueryData(userDataKey)?.data.email || '';
    if (!getUserData().access_token || isSameUser(user.email, present)) await signIn(user);
    else setAsked(user);
  };

  const switchUser = async (user: LinkedUser) => {
    setAsked(null);
    // The former user's rules would trade on the new user's accounts.
    forgetUser(cache);
    await signIn(user);
  };

  const question = (
    <CommonDialog
      open={asked !== null}
      onClose={() => setAsked(null)}
      title="Switch user?"
      content={`A link asks to sign in ${asked?.email}. You are then signed out, and your rules, stop losses and targets on this computer are deleted.`}
      cancelLabel="Stay signed in"
      confirmLabel="Switch user"
      confirmColor="error"
      onConfirm={() => asked && switchUser(asked)}
    />
  );
  return { handleDeepLink, question };
};
