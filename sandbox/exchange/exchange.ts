import { createHash } from 'node:crypto';
import { EventEmitter } from 'node:events';
import type { BrokersAlias } from '../../src/model';
import type { Market } from '../market/market';
import { refuseUnless } from '../refusal';
import { type Credentials, TradingAccount } from './tradingAccount';

/** Digits of an order id. Some brokers have more than a JavaScript number holds exactly. */
const orderIdLength: Record<BrokersAlias, number> = {
  xts: 10,
  multitrade: 10,
  PaperTrade: 10,
  Upstox: 18,
  Kotak: 15,
  AngleOne: 18,
  Zerodha: 18,
  Greek: 15,
  Kambala: 14,
};

/** The session that a login has opened. It emits `end` when a later login of the same account takes its place. */
export class Session extends EventEmitter<{ end: [] }> {
  constructor(
    readonly token: string,
    readonly account: TradingAccount,
  ) {
    super();
  }
}

/** All clients of all brokers, and their sessions. */
export class Exchange {
  /** By client code. */
  readonly accounts = new Map<string, TradingAccount>();
  #sessions = new Map<string, Session>();
  #trading = new Map<TradingAccount, Session>();
  #orders = 0;
  #trades = 0;
  #logins = 0;

  constructor(
    private readonly market: Market,
    private readonly seed: number,
  ) {
    market.on('tick', () => {
      for (const account of this.accounts.values()) account.matchAll();
    });
    market.on('day', () => {
      for (const account of this.accounts.values()) account.startDay();
    });
  }

  /** Makes a client at a broker, with credentials that no other client has. */
  open(broker: BrokersAlias, { clientCode = this.#freeCode(broker), isDealer = false } = {}): TradingAccount {
    const secret = (use: string, length: number) => this.#secret(clientCode, use).slice(0, length);
    const credentials: Credentials = {
      client_code: clientCode,
      interactiveUserId: clientCode,
      marketUserId: broker === 'Kotak' ? `+91${9_800_000_000 + this.accounts.size}` : clientCode,
      password: secret('password', 8),
      totp_secret: secret('totp', 16)
        .replace(/[0189]/g, 'Q')
        .toUpperCase(),
      InteractiveApiKey: secret('api key', 20),
      InteractiveSecretKey: secret('api secret', 32),
      MarketApiKey: secret('market key', 20),
      MarketSecretKey: secret('market secret', 32),
    };
    const account = new TradingAccount(this.market, broker, credentials, isDealer, {
      order: () => this.#orderId(orderIdLength[broker]),
      trade: () => String(500_000_000 + ++this.#trades),
    });
    this.accounts.set(clientCode, account);
    return account;
  }

  account(clientCode: string): TradingAccount {
    const account = this.accounts.get(clientCode);
    if (!account) throw new Error(`The sandbox has no account ${clientCode}.`);
    return account;
  }

  /** The client of a broker whose credentials hold all the given values. */
  find(broker: BrokersAlias, known: Partial<Credentials>): TradingAccount | undefined {
    const fields = Object.entries(known) as [keyof Credentials, string][];
    return [...this.accounts.values()].find(
      (account) =>
        account.broker === broker && fields.every(([field, value]) => account.credentials[field] === value),
    );
  }

  /** Opens the session in which an account trades, in place of its last one. */
  login(account: TradingAccount): Session {
    const last = this.#trading.get(account);
    const session = this.openSession(account);
    this.#trading.set(account, session);
    if (last) {
      this.#sessions.delete(last.token);
      last.emit('end');
    }
    return session;
  }

  /** The session of an account's last login. */
  tradingSession(account: TradingAccount): Session | undefined {
    return this.#trading.get(account);
  }

  /** Opens a session beside others, such as one for prices alone. */
  openSession(account: TradingAccount): Session {
    const token = this.#secret(account.clientCode, `session ${++this.#logins}`);
    const session = new Session(token, account);
    this.#sessions.set(token, session);
    return session;
  }

  /** The session that a token stands for. */
  session(broker: BrokersAlias, token: string, message = 'Invalid Token', status = 401): Session {
    const session = this.#sessions.get(token);
    refuseUnless(session?.account.broker === broker, message, status);
    return session;
  }

  #freeCode(broker: BrokersAlias): string {
    let number = 1;
    while (this.accounts.has(`${broker.toUpperCase()}${number}`)) number++;
    return `${broker.toUpperCase()}${number}`;
  }

  #orderId(length: number): string {
    const count = String(++this.#orders);
    return '1'.padEnd(length - count.length, '0') + count;
  }

  #secret(...parts: string[]): string {
    return createHash('sha256')
      .update([this.seed, ...parts].join('|'))
      .digest('hex');
  }
}
