import type { WebSocket } from 'ws';
import type { Ground } from '../ground';
import type { Contract } from '../market/contracts';
import type { Spot } from '../market/market';

export type Instrument = Contract | Spot;

export interface Quote {
  /** The id by which the client has asked for the instrument. */
  id: string;
  instrument: Instrument;
  /** Rupees. */
  price: number;
}

/**
 * Adds instruments to those that a socket is told of, by the ids under which they were asked for. With `again`, the
 * socket also hears the prices of those that it already had.
 */
type AskForPrices = (instruments: [id: string, instrument: Instrument][], how?: { again: boolean }) => void;

/**
 * Sends a socket the price of all that it asks for, at once and whenever it moves, for as long as it stands in `asked`.
 * Of the faults of `service`, `garbage` cuts a frame short and `dropReply` cuts the line.
 */
export const sendPrices = (
  { market, faults }: Pick<Ground, 'market' | 'faults'>,
  service: string,
  socket: WebSocket,
  framesOf: (quotes: Quote[]) => (string | Uint8Array)[],
  asked = new Map<string, Quote>(),
): AskForPrices => {
  const sendMoved = (quotes: Iterable<Quote> = asked.values()) => {
    const moved: Quote[] = [];
    for (const quote of quotes) {
      const price = market.price(quote.instrument);
      if (price !== quote.price) moved.push(Object.assign(quote, { price }));
    }
    if (moved.length === 0) return;
    for (const frame of framesOf(moved)) {
      const fault = faults.draw(service, 'prices')?.kind;
      if (fault === 'dropReply') socket.terminate();
      else socket.send(fault === 'garbage' ? frame.slice(0, frame.length >> 1) : frame);
    }
  };
  market.on('tick', sendMoved);
  socket.on('close', () => market.off('tick', sendMoved));

  return (instruments, how) => {
    const fresh = instruments.filter(([id]) => how?.again || !asked.has(id));
    for (const [id, instrument] of fresh) asked.set(id, { id, instrument, price: 0 });
    sendMoved(fresh.map(([id]) => asked.get(id)!));
  };
};
