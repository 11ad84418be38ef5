import type { WebSocket } from 'ws';
import type { World } from '../brokers/broker';
import type { Session } from '../exchange/exchange';
import type { Order, OrderChange, Trade, TradingAccount } from '../exchange/tradingAccount';
import type { Ground } from '../ground';

/** What the order sockets stand on. */
export type OrderGround = World & Pick<Ground, 'server' | 'faults'>;

type EventName = 'order' | 'trade';

/** How one broker tells of what happens in an account: the text of a frame, or nothing. */
interface Reporter {
  /** The name of the fault switches of its sockets. */
  service: string;
  order(account: TradingAccount, order: Order, change: OrderChange): string | undefined;
  trade?(account: TradingAccount, trade: Trade): string;
}

/** One connection that is told of an account's orders. */
interface Listener {
  emit(event: EventName, text: string): void;
  /** Cuts the connection without a word. */
  drop(): void;
}

interface Line<Client> {
  clients: Set<Client>;
  /** All that the account has been told. */
  sent: [EventName, string][];
}

/** The order sockets of one broker: every order and trade of an account as it happens. */
export class OrderLines<Client extends Listener = Listener> {
  #lines = new Map<TradingAccount, Line<Client>>();

  constructor(
    private readonly faults: Ground['faults'],
    private readonly reporter: Reporter,
  ) {}

  isHeard(account: TradingAccount): boolean {
    return Boolean(this.#lines.get(account)?.clients.size);
  }

  /** Cuts the lines of an account without a word; nobody hears of what happens until it connects again. */
  drop(account: TradingAccount): void {
    this.end(account, (client) => client.drop());
  }

  /** Lets the lines of an account fall silent: nobody hears of it until a new one is opened. */
  lose(account: TradingAccount): void {
    this.#lineTo(account).clients.clear();
  }

  /** Sends all that an account has been told once more, as some servers do after a new connection. */
  replay(account: TradingAccount): void {
    const line = this.#lineTo(account);
    for (const [event, text] of line.sent) emit(line, event, text);
  }

  /** Tells a client of the account's orders until the returned function is called. */
  add(account: TradingAccount, client: Client): () => void {
    const { clients } = this.#lineTo(account);
    clients.add(client);
    return () => void clients.delete(client);
  }

  protected end(account: TradingAccount, end: (client: Client) => void): void {
    const { clients } = this.#lineTo(account);
    for (const client of clients) end(client);
    clients.clear();
  }

  #lineTo(account: TradingAccount): Line<Client> {
    const known = this.#lines.get(account);
    if (known) return known;
    const line: Line<Client> = { clients: new Set(), sent: [] };
    this.#lines.set(account, line);
    const { order, trade } = this.reporter;
    account.on('order', (each, change) => this.#tell(account, 'order', order(account, each, change)));
    account.on('trade', (each) => this.#tell(account, 'trade', trade?.(account, each)));
    return line;
  }

  #tell(account: TradingAccount, event: EventName, text: string | undefined): void {
    if (!text) return;
    const line = this.#lineTo(account);
    line.sent.push([event, text]);
    const { kind, delay = 1_000 } = this.faults.draw(this.reporter.service, event) ?? {};
    if (kind === 'dropReply') this.drop(account);
    else if (kind !== 'late') emit(line, event, kind === 'garbage' ? text.slice(1) : text);
    if (kind === 'late' || kind === 'repeatEvent') setTimeout(() => emit(line, event, text), delay);
  }
}

const emit = (line: Line<Listener>, event: EventName, text: string): void => {
  for (const client of line.clients) client.emit(event, text);
};

/** Tells a plain socket of the session's account, until one of the two ends. */
export const report = (lines: OrderLines, session: Session, socket: WebSocket): void => {
  const remove = lines.add(session.account, {
    emit: (_event, text) => socket.send(text),
    drop: () => socket.terminate(),
  });
  const logout = () => socket.close();
  session.once('end', logout);
  socket.on('close', () => {
    remove();
    session.off('end', logout);
  });
};

/** For the brokers that tell of a fill in one frame with its trade. */
export const isFill = (change: OrderChange): boolean => change === 'filled' || change === 'partlyFilled';

/** Several messages in one frame, as MultiTrade and Upstox send them. */
export const frameOf = (...messages: object[]): string =>
  messages.map((message) => `${JSON.stringify(message)}\n\n`).join('');
