import { isDeepStrictEqual } from 'node:util';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Ground } from '../ground';
import { type Place, placeOf } from './instruments';

const EXCHANGES: Record<string, Place | undefined> = {
  NSECM: { exchange: 'NSE', isSpot: true },
  NSEFO: { exchange: 'NSE', isSpot: false },
  BSECM: { exchange: 'BSE', isSpot: true },
  BSEFO: { exchange: 'BSE', isSpot: false },
};

/** MultiTrade's broadcast of prices: one request per instrument, then every price that moves. */
export const openBroadcast = ({ server, market, faults }: Pick<Ground, 'server' | 'market' | 'faults'>) => {
  const sockets = new WebSocketServer({ noServer: true });
  server.onUpgrade('/broadcast', (request, connection, head) =>
    sockets.handleUpgrade(request, connection, head, (socket) => {
      /** Security id to the price that was sent last. */
      const asked = new Map<string, number>();
      const send = () => sendMoved(socket, asked);
      socket.on('error', () => {});
      socket.on('message', (data) => {
        const { Message, EXC, SECID } = JSON.parse(String(data));
        const instrument = market.instrument('multitrade', SECID);
        if (Message !== 'Broadcast' || typeof SECID !== 'string' || !instrument) return;
        if (!isDeepStrictEqual(EXCHANGES[EXC], placeOf(instrument))) return;
        if (!asked.has(SECID)) asked.set(SECID, 0);
        send();
      });
      market.on('tick', send);
      socket.on('close', () => market.off('tick', send));
    }),
  );

  const sendMoved = (socket: WebSocket, asked: Map<string, number>) => {
    const objects: string[] = [];
    for (const [id, sent] of asked) {
      const price = market.price(market.instrument('multitrade', id)!);
      if (price === sent) continue;
      asked.set(id, price);
      objects.push(JSON.stringify({ Message: 'Broadcast', SECID: id, LTP: price.toFixed(2) }));
    }
    if (objects.length === 0) return;
    const text = `${objects.join('\n\n')}\n\n`;
    socket.send(faults.draw('broadcast', 'prices')?.kind === 'garbage' ? text.slice(5) : text);
  };
};
