import { vi } from 'vitest';
import { nodeHttpClient } from '../../gateway/main';

/** Makes the account service answer a sign-in, a sign-up and the load at start without the user's settings. */
export const answerWithoutSettings = () => {
  const { send } = nodeHttpClient;
  return vi.spyOn(nodeHttpClient, 'send').mockImplementation(async (request) => {
    const reply = await send(request);
    if (!request.url.includes('/auth/') || reply.status !== 200) return reply;
    return { ...reply, body: JSON.stringify({ ...JSON.parse(reply.body), setting: undefined }) };
  });
};
