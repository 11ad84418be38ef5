import { createPatience } from '../line/patience';

const patiently = createPatience();

interface AuthorizeReply {
  data?: { authorizedRedirectUri?: string; authorized_redirect_uri?: string };
}

/** Asks Upstox for the address of a socket, which is good for one connection. */
export const authorizeUpstox = async (url: string, token: string): Promise<string | undefined> => {
  try {
    const headers = { 'Content-type': 'application/json', Authorization: `Bearer ${token}` };
    const reply = await patiently((limit) => fetch(url, { headers, signal: AbortSignal.timeout(limit) }));
    if (!reply.ok) throw new Error(`Status ${reply.status}`);
    const { data } = (await reply.json()) as AuthorizeReply;
    const address = data?.authorizedRedirectUri || data?.authorized_redirect_uri;
    if (!address) throw new Error('The reply names no address');
    return address;
  } catch (error) {
    // The message of a JSON error quotes the reply, which may hold the address and its code.
    console.error('Error in getting url:', error instanceof SyntaxError ? 'unreadable reply' : String(error));
    console.error('Failed to get WebSocket URL');
    return undefined;
  }
};
