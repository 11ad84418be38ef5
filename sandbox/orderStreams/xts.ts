import { xtsOrder, xtsTrade } from '../brokers/xts';
import type { Session } from '../exchange/exchange';
import type { TradingAccount } from '../exchange/tradingAccount';
import { type EventClient, openEventServer } from '../feeds/eventServer';
import { Refusal } from '../refusal';
import { type OrderGround, OrderLines } from './orderLines';

/** The order sockets of an XTS broker: events whose bodies are JSON texts. */
export class XtsOrderStream extends OrderLines<EventClient> {
  constructor(private readonly ground: OrderGround) {
    super(ground.faults, {
      service: 'xtsorders',
      order: (account, order) => JSON.stringify(xtsOrder(account, order)),
      trade: (account, trade) => JSON.stringify(xtsTrade(account, trade)),
    });
    for (const installation of ['', '/hosted', '/totp'])
      openEventServer(
        ground.server,
        `/xts${installation}/interactive/socket.io`,
        (query) => this.#sessionOf(query) !== undefined,
        (client) => this.#join(client),
      );
  }

  /** Ends the lines of an account as a server does that goes down; the session stays. */
  dismiss(account: TradingAccount): void {
    this.end(account, (client) => client.disconnect());
  }

  #sessionOf(query: URLSearchParams): Session | undefined {
    const isWhole =
      query.get('publishFormat') === 'JSON' &&
      query.get('broadcastMode') === 'Full' &&
      query.get('apiType') === 'INTERACTIVE';
    try {
      const session = this.ground.exchange.session('xts', query.get('token') ?? '');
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
    const remove = this.add(session.account, client);
    const logout = () => {
      client.emit('logout');
      client.disconnect();
    };
    session.once('end', logout);
    client.onClose(() => {
      remove();
      session.off('end', logout);
    });
    client.emit('joined', 'Joined successfully');
  }
}
