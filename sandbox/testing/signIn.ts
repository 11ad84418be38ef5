import type { TradingAccount } from '../index';

/** What a user does on a broker's login page; gives the address to which the page leads, if it lets the user in. */
export const signIn = async (address: string, { credentials }: TradingAccount, otp = ''): Promise<URL> => {
  const body = new URLSearchParams({
    user_id: credentials.interactiveUserId,
    password: credentials.password,
    otp,
  });
  const reply = await fetch(address, { method: 'POST', body, redirect: 'manual' });
  return new URL(reply.headers.get('location') ?? 'nowhere:');
};
