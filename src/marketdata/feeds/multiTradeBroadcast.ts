import { MultiTradeInstrumentIDs, type PositionsStoryRow, VIXInstrumentIDs } from '../../model';
import { legsOfCustomStrikes, legsOfPositions, type PricedLeg } from '../pricedLegs';
import type { InstrumentId } from '../records';
import type { StrikeMap } from '../strikeMap';

const RECONNECT_DELAY = 5000;

/** One instrument to be sent, in the broker's words. */
export interface BroadcastRequest {
  Message: 'Broadcast';
  EXC: string;
  SECID: string;
}

const bseUnderlyings = ['SENSEX', 'BANKEX'];

const request = (underlying: string, market: 'CM' | 'FO', id: InstrumentId): BroadcastRequest => ({
  Message: 'Broadcast',
  EXC: (bseUnderlyings.includes(underlying) ? 'BSE' : 'NSE') + market,
  SECID: String(id),
});

/** Enough to find the chain by: India VIX and the selected underlying. */
export const openingRequests = (underlying: string): BroadcastRequest[] => {
  const id = MultiTradeInstrumentIDs[underlying];
  const vix = request('NIFTY', 'CM', VIXInstrumentIDs.multitrade);
  return id === undefined ? [vix] : [vix, request(underlying, 'CM', id)];
};

const spots = [
  'BANKNIFTY',
  'NIFTY',
  'FINNIFTY',
  'MIDCPNIFTY',
  'RELIANCE',
  'HDFCBANK',
  'ADANIPORTS',
  'DIXON',
  'HAL',
  'BANKEX',
  'SENSEX',
];

/** Everything that is to be priced, each instrument once. */
export const allRequests = (
  selected: string,
  strikes: StrikeMap,
  customStrikes: StrikeMap,
  positions: readonly PositionsStoryRow[],
): BroadcastRequest[] => {
  const chain: PricedLeg[] = [...strikes.values()].map((id) => ({ underlying: selected, id }));
  const options = [...chain, ...legsOfCustomStrikes(customStrikes), ...legsOfPositions(positions)];
  const requests = [
    ...spots.map((underlying) => request(underlying, 'CM', MultiTradeInstrumentIDs[underlying] ?? '')),
    ...options.map(({ underlying, id }) => request(underlying, 'FO', id || '')),
  ];
  const byInstrument = new Map(requests.toReversed().map((asked) => [asked.EXC + asked.SECID, asked]));
  return requests.filter((asked) => asked.SECID && byInstrument.get(asked.EXC + asked.SECID) === asked);
};

/** The prices of one frame: JSON objects between blank lines. What follows an unreadable one is lost. */
export const readBroadcast = (frame: string): [id: InstrumentId, price: number][] => {
  const prices: [InstrumentId, number][] = [];
  const text = frame.trim();
  if (!text) return prices;
  try {
    for (const part of text.split('\n\n')) {
      const { SECID, LTP } = JSON.parse(part);
      prices.push([Number(SECID) || SECID, Number(LTP)]);
    }
  } catch (error) {
    console.error('Error parsing JSON:', error);
  }
  return prices;
};

export interface BroadcastSockets {
  /** Spreads the requests over the sockets in equal pieces. A socket that is not open asks when it opens. */
  ask: (requests: BroadcastRequest[]) => void;
  close: () => void;
}

/** Holds so many sockets to the broadcast service, and opens each again by itself. */
export const openBroadcast = (
  address: string,
  count: number,
  opening: BroadcastRequest[],
  onFrame: (frame: string) => void,
): BroadcastSockets => {
  const sockets: (WebSocket | undefined)[] = Array.from({ length: count });
  const timers = new Set<ReturnType<typeof setTimeout>>();
  let pieces: BroadcastRequest[][] = [];

  const send = (slot: number, requests: BroadcastRequest[]) => {
    const socket = sockets[slot];
    if (socket?.readyState !== WebSocket.OPEN) return;
    for (const asked of requests) socket.send(JSON.stringify(asked));
  };
  const open = (slot: number) => {
    const socket = new WebSocket(address);
    sockets[slot] = socket;
    socket.onopen = () => {
      if (slot === 0) send(slot, opening);
      // What was to be asked for while there was no connection, or on the one that was lost.
      send(slot, pieces[slot] ?? []);
    };
    socket.onmessage = ({ data }) => onFrame(String(data));
    socket.onerror = (event) => console.error(`WebSocket ${slot + 1} error:`, event);
    socket.onclose = () => {
      sockets[slot] = undefined;
      const timer = setTimeout(() => {
        timers.delete(timer);
        open(slot);
      }, RECONNECT_DELAY);
      timers.add(timer);
    };
  };
  for (const slot of sockets.keys()) open(slot);

  return {
    ask: (requests) => {
      const size = Math.ceil(requests.length / count);
      pieces = sockets.map((_, slot) => requests.slice(slot * size, (slot + 1) * size));
      for (const [slot, piece] of pieces.entries()) send(slot, piece);
    },
    close: () => {
      for (const timer of timers) clearTimeout(timer);
      for (const socket of sockets) {
        if (!socket) continue;
        socket.onclose = null;
        socket.close();
      }
    },
  };
};
