import { type WebSocket, WebSocketServer } from 'ws';
import type { Ground } from '../ground';
import { openInterest } from '../market/openInterest';

/** Pavona's own feed: open interest of the options of one underlying, and the indices' equilibrium prices. */
export const openServerFeed = ({ server, market, faults }: Pick<Ground, 'server' | 'market' | 'faults'>) => {
  const sockets = new WebSocketServer({ noServer: true });
  /** Grows with every move of the market. */
  let moves = 0;
  market.on('tick', () => {
    moves += 1;
  });

  server.onUpgrade('/serverfeed', (request, connection, head) =>
    sockets.handleUpgrade(request, connection, head, (socket) => {
      let underlying = '';
      const send = () => sendFeeds(socket, underlying);
      socket.on('error', () => {});
      socket.on('message', (data) => {
        underlying = JSON.parse(String(data)).instrument;
        send();
      });
      socket.send('ping');
      market.on('tick', send);
      socket.on('close', () => market.off('tick', send));
    }),
  );

  const sendFeeds = (socket: WebSocket, underlying: string) => {
    const contracts = market.contracts.filter((contract) => contract.underlying.name === underlying);
    const feeds = Object.fromEntries([
      ...contracts.map((contract) => [contract.symbol, { oi: openInterest(contract, moves) }]),
      ...['NIFTY', 'BANKNIFTY', 'SENSEX'].map((name) => [name, { iep: market.spots.get(name)?.value }]),
    ]);
    const text = JSON.stringify({ feeds });
    socket.send(faults.draw('serverfeed', 'feeds')?.kind === 'garbage' ? text.slice(1) : text);
  };
};
