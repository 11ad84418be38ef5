import { xtsOrder, xtsTrade } from '../brokers/xts';
import type { Session } from '../exchange/exchange';
import type { TradingAccount } from '../exchange/tradingAccount';
import { type EventClient, openEventServer } from '../feeds/eventServer';
import type { Ground } from '../ground';
import type { Service } from '../http/service';
import { Refusal } from '../refusal';

type EventName = 'order' | 'trade';

interface Line {
  clients: Set<EventClient>;
  /** All that the account has been told. */
  sent: [EventName, string][];
}

/** The name of the fault switches of these sockets. */
const SERVICE = 'xtsorders';

/** The order sockets of an XTS broker: every order and trade of an account as it happens, as JSON text. */
export class XtsOrderStream {
  #lines = new Map<TradingAccount, Line>();

  constructor(private readonly sandbox: Pick<Ground, 'server' | 'exchange' | 'faults'>) {}

  /** The trading service with the sockets of all its installations. */
  joinedTo(service: Service): Service {
    const installations = ['/interactive', '/hosted/interactive', '/totp/interactive'].map((path) => ({
      path: `${path}/socket.io/`,
      events: openEventServer(
        this.sandbox.server,
        `/${service.name}${path}/socket.io`,
        (query) => this.#sessionOf(query) !== undefined,
        (client) => this.#join(client),
      ),
    }));
    return {
      ...service,
      answer: (request) => {
        const socket = installations.find(({ path }) => path === request.path);
        return socket ? socket.events.answer(request) : service.answer(request);
      },
    };
  }

  isHeard(account: TradingAccount): boolean {
    return Boolean(this.#lines.get(account)?.clients.size);
  }

  /** Cuts the lines of an account without a word; nobody hears of what happens until it connects again. */
  drop(account: TradingAccount): void {
    this.#end(account, (client) => client.drop());
  }

  /** Ends them as a server does that goes down; the session stays. */
  dismiss(account: TradingAccount): void {
    this.#end(account, (client) => client.disconnect());
  }

  /** Sends all that an account has been told once more, as some servers do after a new connection. */
  replay(account: TradingAccount): void {
    const line = this.#lines.get(account);
    for (const [event, text] of line?.sent ?? []) emit(line, event, text);
  }

  #end(account: TradingAccount, end: (client: EventClient) => void): void {
    const { clients } = this.#lineTo(account);
    for (const client of clients) end(client);
    clients.clear();
  }

  #sessionOf(query: URLSearchParams): Session | undefined {
    const isWhole =
      query.get('publishFormat') === 'JSON' &&
      query.get('broadcastMode') === 'Full' &&
      query.get('apiType') === 'INTERACTIVE';
    try {
      const session = this.sandbox.exchange.session('xts', query.get('token') ?? '');
      return isWhole && session.account.clientCode === query.get('userID') ? session : undefined;
    } catch (refusal) {
      if (refusal instanceof Refusal) return undefined;
      throw refusal;
    }
  }

  #join(client: EventClient): void {
    const session = this.#sessionOf(client.query);
    if (!session) {
      client.disconnect();
      return;
    }
    const { clients } = this.#lineTo(session.account);
    clients.add(client);
    const logout = () => {
      client.emit('logout');
      client.disconnect();
    };
    session.once('end', logout);
    client.onClose(() => {
      clients.delete(client);
      session.off('end', logout);
    });
    client.emit('joined', 'Joined successfully');
  }

  #lineTo(account: TradingAccount): Line {
    const known = this.#lines.get(account);
    if (known) return known;
    const line: Line = { clients: new Set(), sent: [] };
    this.#lines.set(account, line);
    account.on('order', (order) => this.#tell(account, line, 'order', xtsOrder(account, order)));
    account.on('trade', (trade) => this.#tell(account, line, 'trade', xtsTrade(account, trade)));
    return line;
  }

  #tell(account: TradingAccount, line: Line, event: EventName, row: object): void {
    const text = JSON.stringify(row);
    line.sent.push([event, text]);
    const { kind, delay = 1_000 } = this.sandbox.faults.draw(SERVICE, event) ?? {};
    if (kind === 'dropReply') this.drop(account);
    else if (kind !== 'late') emit(line, event, kind === 'garbage' ? text.slice(1) : text);
    if (kind === 'late' || kind === 'repeatEvent') setTimeout(() => emit(line, event, text), delay);
  }
}

const emit = (line: Line | undefined, event: EventName, text: string): void => {
  for (const client of line?.clients ?? []) client.emit(event, text);
};
