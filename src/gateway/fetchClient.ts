import { HttpFailure, noAnswerWithin } from './httpFailure';
import type { HttpClient } from './records';

/**
 * The HTTP client of a page. The browser keeps the connections and chooses the proxy, and it does not tell
 * whether a failed request has left.
 */
export const fetchClient: HttpClient = {
  send: async ({ method, url, headers, body, timeout }) => {
    try {
      // `new URL` refuses an incomplete address. `fetch` alone would send it to the page's own server.
      const response = await fetch(new URL(url).href, {
        method: method.toUpperCase(),
        headers: Object.entries(headers).filter((header): header is [string, string] => Boolean(header[1])),
        body,
        signal: timeout ? AbortSignal.timeout(timeout) : null,
        redirect: 'error',
      });
      return { status: response.status, body: await response.text() };
    } catch (failure) {
      const isLate = failure instanceof DOMException && failure.name === 'TimeoutError';
      throw new HttpFailure(isLate ? noAnswerWithin(timeout) : (failure as Error).message);
    }
  },
};
