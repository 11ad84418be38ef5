import { randomUUID } from 'node:crypto';
import type { TradingAccount } from '../exchange/tradingAccount';
import type { Ground } from '../ground';
import {
  type Answer,
  type Fields,
  json,
  type Service,
  type ServiceRequest,
  serviceOf,
} from '../http/service';
import type { Contract } from '../market/contracts';
import type { Spot } from '../market/market';
import { refuseUnless } from '../refusal';
import { type EventClient, openEventServer } from './eventServer';
import { placeOf } from './instruments';
import { packXtsPacket, type XtsLayout, type XtsRecord } from './xtsPackets';

interface Session {
  account: TradingAccount;
  /** Instrument id to the price that was sent last. */
  subscribed: Map<number, number>;
  clients: Set<EventClient>;
}

const SERVICE = 'xtsmarket';

/** The market data API of an XTS broker: sessions, subscriptions and quotes, and the socket that sends prices. */
export class XtsMarket {
  /** How prices are sent; `json` is for servers that know no packets. */
  layout: XtsLayout | 'json' = 'legacy';
  /** Instruments that one session may subscribe. */
  subscriptionLimit = 1000;
  readonly service: Service;
  #sessions = new Map<string, Session>();

  constructor(private readonly sandbox: Pick<Ground, 'server' | 'market' | 'exchange' | 'faults'>) {
    openEventServer(
      sandbox.server,
      `/${SERVICE}/socket.io`,
      (query) => this.#sessionOf(query) !== undefined,
      (client) => this.#join(client),
    );
    this.service = serviceOf(
      SERVICE,
      {
        'POST /auth/login': (request) => this.#login(request.json()),
        'POST /instruments/subscription': (request) => this.#subscribe(this.#admit(request), request.json()),
        'PUT /instruments/subscription': (request) => this.#unsubscribe(this.#admit(request), request.json()),
        'POST /instruments/quotes': (request) => {
          this.#admit(request);
          return this.#quotes(request.json());
        },
      },
      refuse,
    );
    sandbox.market.on('tick', () => this.#sendPrices());
  }

  /** Ends every connection, as a server does that wants no more of its clients. */
  disconnectAll(): void {
    for (const { clients } of this.#sessions.values()) for (const client of clients) client.disconnect();
  }

  /** What is subscribed on the account's open line. Of two logins side by side, the last to arrive may be unused. */
  subscriptionsOf(clientCode: string): number[] {
    const session = [...this.#sessions.values()].findLast(
      ({ account, clients }) => account.clientCode === clientCode && clients.size > 0,
    );
    return [...(session?.subscribed.keys() ?? [])];
  }

  #login({ appKey, secretKey, source }: Fields): Answer {
    const account = [...this.sandbox.exchange.accounts.values()].find(
      ({ broker, credentials }) =>
        broker === 'xts' && credentials.MarketApiKey === appKey && credentials.MarketSecretKey === secretKey,
    );
    refuseUnless(account && source === 'WebAPI', 'Invalid Credentials');
    const token = randomUUID();
    this.#sessions.set(token, { account, subscribed: new Map(), clients: new Set() });
    return success({ token, userID: account.credentials.marketUserId, appVersion: '2.0' });
  }

  #admit(request: ServiceRequest): Session {
    const session = this.#sessions.get(request.header('authorization'));
    refuseUnless(session, 'Invalid Token');
    return session;
  }

  #subscribe({ subscribed }: Session, body: Fields): Answer {
    refuseUnless(body.xtsMessageCode === 1501, 'Bad Request');
    const added = this.#records(body).filter(({ id }) => !subscribed.has(id));
    refuseUnless(added.length > 0, 'Instrument Already Subscribed !');
    const remaining = this.subscriptionLimit - subscribed.size;
    if (added.length > remaining)
      return refuse('Exceeded Instrument Subscription Limit', 400, {
        Remaining_Subscription_Count: remaining,
      });
    for (const { id } of added) subscribed.set(id, 0);
    return success({
      mdp: 1501,
      quotesList: added.map(({ segment, id }) => ({ exchangeSegment: segment, exchangeInstrumentID: id })),
      listQuotes: [],
      Remaining_Subscription_Count: remaining - added.length,
    });
  }

  #unsubscribe({ subscribed }: Session, body: Fields): Answer {
    for (const { id } of this.#records(body)) subscribed.delete(id);
    return success({ unsubList: body.instruments });
  }

  #quotes(body: Fields): Answer {
    refuseUnless(body.xtsMessageCode === 1512 && body.publishFormat === 'JSON', 'Bad Request');
    const listQuotes = this.#records(body).map((record) => JSON.stringify(quoteOf(record)));
    return success({ mdp: 1512, quotesList: body.instruments, listQuotes });
  }

  /** The instruments of a request, all of which must exist in the segment that it names. */
  #records({ instruments }: Fields): XtsRecord[] {
    refuseUnless(Array.isArray(instruments) && instruments.length > 0, 'Bad Request');
    return instruments.map(({ exchangeSegment, exchangeInstrumentID }) => {
      const record = this.#record(exchangeInstrumentID);
      refuseUnless(record?.segment === exchangeSegment, 'Invalid Instrument');
      return record as XtsRecord;
    });
  }

  #record(id: number): XtsRecord | undefined {
    const { market } = this.sandbox;
    const instrument = market.instrument('xts', id);
    return instrument && { segment: segmentOf(instrument), id, price: market.price(instrument) };
  }

  #sessionOf(query: URLSearchParams): Session | undefined {
    const session = this.#sessions.get(query.get('token') ?? '');
    const isWhole =
      query.get('userID') === session?.account.credentials.marketUserId &&
      query.get('publishFormat') === 'JSON' &&
      query.get('broadcastMode') === 'Full';
    return isWhole ? session : undefined;
  }

  #join(client: EventClient): void {
    const session = this.#sessionOf(client.query);
    if (!session) return;
    session.clients.add(client);
    client.onClose(() => {
      session.clients.delete(client);
      // Subscriptions end with the connection for which they were made.
      if (session.clients.size === 0) session.subscribed.clear();
    });
    client.emit('joined', 'Joined successfully');
  }

  #sendPrices(): void {
    for (const { subscribed, clients } of this.#sessions.values()) {
      if (clients.size === 0) continue;
      const moved: XtsRecord[] = [];
      for (const [id, sent] of subscribed) {
        const record = this.#record(id);
        if (!record || record.price === sent) continue;
        subscribed.set(id, record.price);
        moved.push(record);
      }
      if (moved.length > 0) for (const client of clients) this.#send(client, moved);
    }
  }

  #send(client: EventClient, moved: XtsRecord[]): void {
    const fault = this.sandbox.faults.draw(SERVICE, 'prices')?.kind;
    if (fault === 'dropReply') {
      client.drop();
    } else if (this.layout === 'json') {
      for (const record of moved) {
        const { event, message } = jsonEventOf(record);
        client.emit(event, fault === 'garbage' ? message.slice(3) : message);
      }
    } else {
      const packet = packXtsPacket(this.layout, moved);
      client.emit('xts-binary-packet', fault === 'garbage' ? packet.fill(0xa5) : packet);
    }
  }
}

const segmentOf = (instrument: Contract | Spot): number => {
  const { exchange, isSpot } = placeOf(instrument);
  return (exchange === 'NSE' ? 0 : 10) + (isSpot ? 1 : 2);
};

const quoteOf = ({ segment, id, price }: XtsRecord) => ({
  ExchangeSegment: segment,
  ExchangeInstrumentID: id,
  LastTradedPrice: price,
});

/** Indices and shares come as bare prices, options with a touchline around theirs. */
const jsonEventOf = (record: XtsRecord): { event: string; message: string } => {
  const { LastTradedPrice, ...head } = quoteOf(record);
  return record.segment % 10 === 1
    ? { event: '1512-json-full', message: JSON.stringify({ ...head, LastTradedPrice }) }
    : { event: '1501-json-full', message: JSON.stringify({ ...head, Touchline: { LastTradedPrice } }) };
};

const success = (result: object): Answer =>
  json({ type: 'success', code: 's-session-0001', description: 'Success', result });

const refuse = (description: string, status = 400, result: object = {}): Answer =>
  json({ type: 'error', code: 'e-session-0001', description, result }, status);
