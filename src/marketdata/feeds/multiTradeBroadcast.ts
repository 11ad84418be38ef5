import { MultiTradeInstrumentIDs, tradesAtBse, VIXInstrumentIDs } from '../../model';
import { type LinePlan, openLine } from '../line/openLine';
import type { LineWatch } from '../line/watchLine';
import type { InstrumentId, PriceBatch } from '../records';
import type { PricedOptions } from '../usePricedOptions';

/** One instrument to be sent, in the broker's words. */
export interface BroadcastRequest {
  Message: 'Broadcast';
  EXC: string;
  SECID: string;
}

const request = (underlying: string, market: 'CM' | 'FO', id: InstrumentId): BroadcastRequest => ({
  Message: 'Broadcast',
  EXC: (tradesAtBse(underlying) ? 'BSE' : 'NSE') + market,
  SECID: String(id),
});

/** The first requests, which are enough to find the option chain: India VIX and the selected underlying. */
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
export const allRequests = ({ chain, custom, positions }: PricedOptions): BroadcastRequest[] => {
  const requests = [
    ...spots.map((underlying) => request(underlying, 'CM', MultiTradeInstrumentIDs[underlying] ?? '')),
    ...[...chain, ...custom, ...positions].map(({ underlying, id }) => request(underlying, 'FO', id)),
  ];
  const byInstrument = new Map(requests.toReversed().map((asked) => [asked.EXC + asked.SECID, asked]));
  return requests.filter((asked) => asked.SECID && byInstrument.get(asked.EXC + asked.SECID) === asked);
};

/** The prices of one frame: JSON objects between blank lines. What follows an unreadable one is lost. */
export const readBroadcast = (frame: string): PriceBatch => {
  const prices: PriceBatch = [];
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

interface Broadcast {
  address: string;
  /** How many sockets share the instruments. */
  count: number;
  opening: BroadcastRequest[];
  watch: LineWatch;
  onPrices: (prices: PriceBatch) => void;
}

export const openBroadcast = ({ address, count, opening, watch, onPrices }: Broadcast): BroadcastSockets => {
  let pieces: BroadcastRequest[][] = [];

  const send = (slot: number, requests: BroadcastRequest[] = []) => {
    for (const asked of requests) lines[slot]?.send(JSON.stringify(asked));
  };
  const planOf = (slot: number): LinePlan => ({
    address: () => address,
    onOpen: () => {
      if (slot === 0) send(slot, opening);
      // Asks for what was wanted while there was no connection, and again for what the lost one had been asked for.
      send(slot, pieces[slot]);
    },
    onFrame: (frame, line) => {
      const prices = readBroadcast(String(frame));
      if (prices.length > 0) line.pricesCame();
      onPrices(prices);
    },
    words: { error: `WebSocket ${slot + 1} error:` },
  });
  const plans = Array.from({ length: count }, (_, slot) => planOf(slot));
  const lines = plans.map((plan) => openLine(() => plan, watch));

  return {
    ask: (requests) => {
      const size = Math.ceil(requests.length / count);
      pieces = lines.map((_, slot) => requests.slice(slot * size, (slot + 1) * size));
      for (const [slot, piece] of pieces.entries()) send(slot, piece);
    },
    close: () => {
      for (const line of lines) line.close();
    },
  };
};
