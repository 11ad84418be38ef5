import type { Order, Position, Sandbox, TradingAccount } from '../../../../sandbox';
import { Refusal } from '../../../../sandbox/refusal';
import { BrokersAlias, now } from '../../../model';
import { refusePaperOrders } from '../refusePaperOrders';
import { diary } from './diary';
import { type Dice, diceFor } from './dice';
import { isTurned } from './options';

/** What the brokers of a day are like. */
export interface Conditions {
  seed: number;
  weather: 'fair' | 'slow' | 'refusals' | 'sound';
  /** The account whose orders are refused. */
  unlucky: number;
  fillsInParts: boolean;
  /** By account: how far its broker's positions are behind its trades, in milliseconds. */
  lags: number[];
  /** How many orders each broker takes in a second; without it, any number. */
  turns?: number;
}

/** How long an answer, a fill and its event take at most, in milliseconds. None is immediate, even on a fair day. */
const longest = (weather: Conditions['weather']) =>
  ({
    fair: { answer: 80, fill: 150, event: 60 },
    sound: { answer: 400, fill: 400, event: 200 },
    slow: { answer: 600, fill: 1500, event: 1000 },
    refusals: { answer: 80, fill: 150, event: 60 },
  })[weather];
const soonestAnswer = (weather: Conditions['weather']) => (weather === 'sound' ? 50 : 5);

/** At Upstox the first trades of an order are shown once the positions are read: 200 ms later, or 400 ms at the latest. */
const readingDue = ({ broker }: TradingAccount) => (broker === BrokersAlias.UPSTOX ? 400 : 0);

export const serviceOf = ({ broker }: TradingAccount) =>
  broker === 'AngleOne' ? 'angelone' : broker.toLowerCase();

/**
 * Delays answers and events. The returned function says when the page can know all that has happened at an account:
 * some brokers tell only of an order, and the books have to be read.
 */
const delayAnswers = ({ faults }: Sandbox, clients: TradingAccount[], day: Conditions, { between }: Dice) => {
  const { answer, event } = longest(day.weather);
  const late = (delay: () => number, on: RegExp) =>
    Object.defineProperty({ kind: 'late' as const, on }, 'delay', { get: delay });
  const dueOf = new Map<string, number>();
  for (const service of ['pavona', ...new Set(clients.map(serviceOf))]) {
    const isOrder = service === 'pavona' ? /orders/ : /^(?!.*socket)/;
    faults.set(
      service,
      late(() => between(soonestAnswer(day.weather), answer), isOrder),
    );
    // One line keeps its events in order.
    const inTurn = () => {
      const due = Math.max(dueOf.get(service) ?? 0, Date.now() + between(5, event));
      dueOf.set(service, due);
      return due - Date.now();
    };
    faults.set(`${service}orders`, late(inTurn, /^(order|trade)$/));
  }
  return (client: TradingAccount) =>
    now() + answer + readingDue(client) + Math.max(0, (dueOf.get(serviceOf(client)) ?? 0) - Date.now());
};

const working = ({ orders }: TradingAccount) => orders.filter(({ status }) => /open|replaced/.test(status));

/** Orders fill one by one and, on some days, lot by lot. */
const delayFills = (
  { market }: Sandbox,
  client: TradingAccount,
  day: Conditions,
  { between, chance }: Dice,
) => {
  const { fill } = longest(day.weather);
  const halt = () => Object.assign(client, { depth: 0 });
  const fillOldest = () => {
    const [oldest] = working(client);
    if (!oldest) return;
    client.depth =
      day.fillsInParts && chance(0.6) ? oldest.contract.underlying.lotSize : Number.POSITIVE_INFINITY;
    client.matchAll();
    halt();
  };
  halt().on('trade', halt);
  client.on('order', (_, change) => {
    if (change === 'modified') setTimeout(fillOldest, 0);
    else if (change === 'new' || change === 'partlyFilled') setTimeout(fillOldest, between(5, fill));
  });
  const hasRested = ({ placedAt }: { placedAt: number }) => placedAt + fill < now();
  market.on('tick', () => working(client).filter(hasRested).forEach(fillOldest));
};

/** An immediate order fills at once, though other orders wait, because the exchange would cancel it otherwise. */
export const fillImmediateOrders = (client: TradingAccount): void => {
  const place = client.place.bind(client);
  client.place = (terms) => {
    const { depth } = client;
    if (terms.isImmediate) client.depth = Number.POSITIVE_INFINITY;
    const order = place(terms);
    client.depth = depth;
    return order;
  };
};

/** `answer` decides what the broker shows at each reading, and can look up the positions of a while ago. */
export const changeReadings = (
  client: TradingAccount,
  answer: (rowsBefore: (lag: number) => Position[]) => Position[],
): void => {
  const rows = () => [...client.positions.values()].map((position) => ({ ...position }));
  const today = () => new Date(now()).setHours(0, 0, 0, 0);
  const states = [{ time: today(), rows: rows() }];
  client.on('trade', () => states.push({ time: now(), rows: rows() }));
  // Each day has figures of its own.
  const before = (time: number) => states.findLast((state) => state.time <= time && state.time >= today());
  client.readPositions = () => {
    client.emit('reading');
    return answer((lag) => before(now() - lag)?.rows ?? rows());
  };
};

/** The broker's positions are those of a while ago. Its orders, trades and events are on time. */
export const delayPositions = (client: TradingAccount, lag: number): void => {
  if (lag > 0) changeReadings(client, (rowsBefore) => rowsBefore(lag));
};

/** Refusals come in spells, because the program tries again after a single one. */
const refuseInSpells = (client: TradingAccount, { chance, pick }: Dice) => {
  const place = client.place.bind(client);
  let spell = { until: 0, isRefusal: false };
  client.rejects = () => (Date.now() < spell.until ? 'RMS: margin exceeds' : undefined);
  client.place = (terms) => {
    if (Date.now() > spell.until && chance(0.12))
      spell = { until: Date.now() + pick([1, 1500]), isRefusal: chance(0.5) };
    if (!spell.isRefusal || Date.now() >= spell.until) return place(terms);
    diary.note(`${client.clientCode} refuses ${terms.side} ${terms.quantity} ${terms.contract.symbol}`);
    throw new Refusal('Order refused');
  };
};

/** The account service refuses paper orders, in spells as well. */
const refusePaperInSpells = (sandbox: Sandbox, { chance, pick, between }: Dice) => {
  let until = 0;
  const isRefused = () => {
    if (now() > until && chance(0.15)) until = now() + pick([1, 1500, 6000]);
    return now() <= until;
  };
  refusePaperOrders(sandbox, { isRefused, delay: () => between(5, 1500) });
};

/** The broker takes no more than `most` orders in a second. */
const limitTurns = (client: TradingAccount, most: number, { chance }: Dice) => {
  const place = client.place.bind(client);
  const isPlain = chance(0.5);
  let taken: number[] = [];
  client.place = (terms) => {
    taken = taken.filter((time) => time > now() - 1000);
    if (taken.length < most) {
      taken.push(now());
      return place(terms);
    }
    diary.note(
      `${client.clientCode} has no time for ${terms.side} ${terms.quantity} ${terms.contract.symbol}`,
    );
    throw isPlain ? new Refusal('Too many requests', 429) : new Refusal('You have reached max limit');
  };
};

/** The trade of a stop order, or one that the owner makes at the broker. The page cannot know of it before `toldAt`. */
export interface OutsideTrade {
  clientCode: string;
  orderId: string;
  symbol: string;
  time: number;
  toldAt: number;
}

export const setWeather = (sandbox: Sandbox, clients: TradingAccount[], day: Conditions) => {
  const dice = diceFor('weather', day.seed);
  const placeAtOnce = clients.map((client) => client.place.bind(client));
  if (day.weather === 'refusals') {
    refuseInSpells(clients[day.unlucky]!, dice);
    refusePaperInSpells(sandbox, diceFor('paper', day.seed));
  }
  if (day.turns) for (const client of clients) limitTurns(client, day.turns, diceFor('turns', day.seed));
  const toldAt = delayAnswers(sandbox, clients, day, dice);
  for (const client of clients) delayFills(sandbox, client, day, dice);
  const lagOf = (client: TradingAccount) => day.lags[clients.indexOf(client)]!;
  for (const client of clients) delayPositions(client, lagOf(client));
  const outside: OutsideTrade[] = [];
  const noteOutside = (client: TradingAccount, { id, contract }: Order) => {
    const trade: OutsideTrade = {
      clientCode: client.clientCode,
      orderId: id,
      symbol: contract.symbol,
      time: now(),
      toldAt: Number.POSITIVE_INFINITY,
    };
    outside.push(trade);
    const isTold = (time: number) => {
      trade.toldAt = Math.min(trade.toldAt, time);
    };
    // Without its line, the page hears of the account with the next one, or when its positions are read.
    const tell = () => {
      if (sandbox.orderStreams.isHeard(client)) isTold(toldAt(client));
      else setTimeout(tell, 100);
    };
    tell();
    const hearReading = () => {
      if (now() - lagOf(client) < trade.time) client.once('reading', hearReading);
      else isTold(now() + 2 * longest(day.weather).answer);
    };
    client.once('reading', hearReading);
  };
  for (const client of clients)
    client.on('trade', ({ order }) => order.triggerPrice > 0 && noteOutside(client, order));
  return {
    outside,
    /** Closes a position at its broker, unless an order for it is open: nobody closes a position a second time. */
    closeAtBroker: ({ pick, between, chance }: Dice) => {
      const place = between(0, clients.length - 1);
      const client = clients[place]!;
      const { clientCode, market } = client;
      const isFree = (symbol: string) => working(client).every(({ contract }) => contract.symbol !== symbol);
      const held = Object.entries(client.holdings()).filter(
        ([symbol, net]) => isFree(symbol) && !isTurned(symbol, net),
      );
      if (held.length === 0) return;
      const [symbol, net] = pick(held);
      const contract = market.contract(symbol)!;
      const { lotSize, freezeQuantity } = contract.underlying;
      const lots = Math.abs(net) / lotSize;
      const most = Math.floor(freezeQuantity / lotSize);
      const quantity = lotSize * Math.min(chance(0.6) ? lots : between(1, lots), most);
      const side = net < 0 ? 'BUY' : 'SELL';
      client.depth = Number.POSITIVE_INFINITY;
      const terms = { contract, side, quantity, limitPrice: 0, triggerPrice: 0, tag: '' } as const;
      const order = placeAtOnce[place]!(terms);
      client.depth = 0;
      noteOutside(client, order);
      return [clientCode, side, quantity, symbol, order.status];
    },
  };
};
