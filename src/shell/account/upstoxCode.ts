import { type ApiError, postLogin, RefusedLogin, reasonOf } from '../../gateway';
import { deployment } from '../../model';
import type { UpstoxCodeExchange } from './records';

const headers = { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' };

/** Turns the login page's code into a session. A failure has Upstox's own words, if it gives any. */
export const exchangeUpstoxCode = async (exchange: UpstoxCodeExchange): Promise<{ access_token: string }> => {
  const url = `${deployment().gateway.upstox_pos_url}/login/authorization/token`;
  const body = new URLSearchParams({ ...exchange }).toString();
  try {
    const session = await postLogin<{ access_token?: string }>({}, url, headers, body);
    if (!session.access_token) throw new Error('Upstox has opened no session.');
    return { ...session, access_token: session.access_token };
  } catch (failure) {
    const errorData = failure instanceof RefusedLogin ? (failure.reply as ApiError['errorData']) : undefined;
    throw new Error(reasonOf({ errorData, message: (failure as Error).message }));
  }
};
