const ACTION = { unsubscribe: 0, subscribe: 1 };

interface TokenList {
  exchangeType: number;
  tokens: string[];
}

const requestOf = (action: number, tokenList: TokenList[]): string =>
  JSON.stringify({ correlationID: 'pavona1234', action, params: { mode: 1, tokenList } });

export const subscribeRequest = (tokenList: TokenList[]): string => requestOf(ACTION.subscribe, tokenList);

/**
 * For one connection. Each request names all that is wanted of its exchanges. The returned requests are sent in its
 * place: they first end what is no longer wanted, because a session has room for 1,000 instruments.
 */
export const createAngelOneSubscriptions = (): ((request: string) => string[]) => {
  const subscribed = new Map<number, string[]>();
  return (request) => {
    const { tokenList }: { tokenList: TokenList[] } = JSON.parse(request).params;
    const ended = tokenList.flatMap(({ exchangeType, tokens }) => {
      const wanted = new Set(tokens);
      const gone = (subscribed.get(exchangeType) ?? []).filter((token) => !wanted.has(token));
      subscribed.set(exchangeType, tokens);
      return gone.length > 0 ? { exchangeType, tokens: gone } : [];
    });
    return ended.length > 0 ? [requestOf(ACTION.unsubscribe, ended), request] : [request];
  };
};
