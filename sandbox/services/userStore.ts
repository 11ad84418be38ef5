import { existsSync, openSync, readFileSync, renameSync, writeFileSync, writeSync } from 'node:fs';
import type { BrokerAccount } from '../../src/model';
import type { UserProfile, UserSettings } from '../../src/model/user/records';

/** One order of paper trading. */
export interface PaperOrder {
  order_id: number;
  tradingsymbol: string;
  instrument_token: string;
  exchange: string;
  transaction_type: string;
  quantity: string;
  pending_quantity: number;
  price: string;
  average_price: string;
  order_type: string;
  status: string;
  order_timestamp: string;
  product: string;
  tag: string;
  validity: string;
}

export interface User {
  id: number;
  email: string;
  /** Salted digest. */
  password: string;
  /** Every session of the program that is signed in. */
  tokens: string[];
  profile: UserProfile;
  settings: UserSettings;
  accounts: BrokerAccount[];
  /** The id of a deleted account is not given again. */
  lastAccountId?: number;
  /** The first has the id 1. */
  paperOrders: PaperOrder[];
}

/** One line of the file: what has changed of one user. A paper order stands alone, since there are many. */
type Change = { id: number; paperOrder?: PaperOrder } & Partial<Omit<User, 'id' | 'paperOrders'>>;

/**
 * The users of the account service. Each change is one more line of a file, written before the service answers. A
 * process that is killed can break only its last line, and that line was never confirmed.
 */
export class UserStore {
  readonly users = new Map<number, User>();
  #file: number | undefined;

  constructor(private readonly path?: string) {
    if (!path || !existsSync(path)) return;
    for (const line of readFileSync(path, 'utf8').split('\n')) {
      const change = parseChange(line);
      if (change) this.#apply(change);
    }
  }

  /**
   * Writes the file anew, with one line per order and user, and from now on every change. Until the new file is whole,
   * it stands beside the old one, so that what was done before this call is kept as a whole or not at all.
   */
  startWriting(): void {
    const { path } = this;
    if (!path) return;
    writeFileSync(`${path}.new`, [...this.users.values()].flatMap(linesOf).join(''), { mode: 0o600 });
    renameSync(`${path}.new`, path);
    this.#file = openSync(path, 'a');
  }

  add(make: (id: number) => Omit<User, 'id' | 'paperOrders'>): User {
    const id = this.users.size + 1;
    this.save({ ...make(id), id });
    return this.users.get(id)!;
  }

  save(change: Change): void {
    this.#apply(change);
    if (this.#file !== undefined) writeSync(this.#file, lineOf(change));
  }

  byEmail(email: string): User | undefined {
    const wanted = email.trim().toLowerCase();
    return [...this.users.values()].find((user) => user.email === wanted);
  }

  byToken(token: string): User | undefined {
    return [...this.users.values()].find((user) => user.tokens.includes(token));
  }

  #apply({ paperOrder, ...change }: Change): void {
    const user = this.users.get(change.id);
    if (user) Object.assign(user, change);
    else this.users.set(change.id, { paperOrders: [], ...change } as User);
    if (paperOrder) this.users.get(change.id)!.paperOrders[paperOrder.order_id - 1] = paperOrder;
  }
}

const lineOf = (change: Change): string => `${JSON.stringify(change)}\n`;

const linesOf = ({ paperOrders, ...user }: User): string[] => [
  lineOf(user),
  ...paperOrders.map((paperOrder) => lineOf({ id: user.id, paperOrder })),
];

const parseChange = (line: string): Change | undefined => {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
};
