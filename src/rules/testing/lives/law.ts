import { now } from '../../../model';
import { diary } from '../common/diary';
import type { LifePlan } from './plan';

/** How long a passed stop may take, and how long its trader may not know that it does not act. */
const PATIENCE_MS = 12_000;
/** A stop order at the broker has 3 s to fill, and is withdrawn before the program exits. */
const MORE_WITH_STOP_ORDERS_MS = 4000;
/** The exit by an account's own limit is tried five times before the program asks the trader. */
const PATIENCE_WITH_SAFE_EXIT_MS = 35_000;
/** A broker that refuses everything must not be flooded. */
const MOST_ATTEMPTS = 15;

/** An account, as its broker knows it. */
interface Holder {
  clientCode: string;
  holdings(): Record<string, number>;
  readonly orders: readonly unknown[];
}

interface Shown {
  /** The notices that stay, with the account that each is about. */
  standing(): string[];
  /** What stands in place of the dashboard, if anything does. */
  screen(): string;
}

/** Whether a text tells the trader that his stops do not act. A screen that hides everything has to do so. */
const tellsOfStops = (text: string) =>
  /stop loss\w*[^.]* (do not|cannot|can’t|don’t)|are not watched|scheduled exits have ended/i.test(text);

/**
 * No stop is dead in silence: once the market has passed it, it closes within some seconds, or a standing notice says
 * what is missing. This law knows the brokers' books and what the screen shows, and nothing of the program.
 */
export const watchStop = (
  clients: readonly Holder[],
  symbol: string,
  { standing, screen }: Shown,
  { guard, areStopsAtBroker, lots, own }: LifePlan,
) => {
  const patience =
    (guard === 'own limit' ? PATIENCE_WITH_SAFE_EXIT_MS : PATIENCE_MS) +
    (areStopsAtBroker ? MORE_WITH_STOP_ORDERS_MS : 0);
  const slices = Math.ceil(lots / (Number(own.order_slice_lot) || lots));
  const broken = new Set<string>();
  const breach = (what: string) => {
    if (!broken.has(what)) diary.note(`BROKEN ${what}`);
    broken.add(what);
  };
  const held = (client: Holder) => client.holdings()[symbol] ?? 0;
  /** Only a stop loss that moves the position opens another option, and only once. */
  const mayOpen = guard === 'move' ? Math.abs(held(clients[0]!)) : 0;
  const opened = (client: Holder) =>
    Object.entries(client.holdings()).reduce(
      (sum, [option, units]) => sum + (option === symbol ? 0 : Math.abs(units)),
      0,
    );
  const isClosed = () => clients.every((client) => held(client) === 0);
  const before = clients.map(held);
  let silentSince: number | undefined;
  let helpedAt: number | undefined;
  let timer: ReturnType<typeof setInterval> | undefined;

  const look = () => {
    for (const client of clients) {
      if (held(client) > 0) breach(`${client.clientCode} is turned round`);
      if (opened(client) > mayOpen) breach(`${client.clientCode} has opened ${opened(client)}`);
    }
    const shown = screen();
    // Where the primary's stop cannot act, the family waits for it.
    const open = clients.find((client) => held(client) !== 0);
    // An account's own limit depends on the prices of the primary, and so does what is held on paper.
    const isNamed = () =>
      standing().some(
        (notice) =>
          notice.includes(open!.clientCode) ||
          // The family follows the positions of such a primary.
          (own.disable_primary && notice.includes('PRIMARY')) ||
          tellsOfStops(notice) ||
          notice.includes('no prices'),
      );
    if (!open || (shown ? tellsOfStops(shown) : isNamed())) silentSince = undefined;
    else silentSince ??= now();
    if (silentSince !== undefined && now() - silentSince > patience)
      breach(shown ? `dead behind a screen: ${shown.slice(0, 30)}` : 'dead in silence');
  };
  return {
    isClosed,
    /** Whether every account has closed something. */
    isBegun: () => clients.every((client, place) => held(client) !== before[place]),
    begin: () => {
      timer = setInterval(look, 500);
    },
    /** The trader has loaded the page anew. The new page can only act or tell once it has started. */
    wasReloaded: () => {
      silentSince = undefined;
    },
    /** The outside has been sound for long. Only the trader can help now, and he does. */
    wasHelped: () => {
      helpedAt = now();
      silentSince = undefined;
      diary.note(
        `standing: ${standing().join(' | ') || 'nothing'}; screen: ${screen().slice(0, 60) || 'dashboard'}`,
      );
    },
    end: () => {
      clearInterval(timer);
      if (!isClosed()) breach(helpedAt ? 'spent: open for good' : 'open');
      for (const { clientCode, orders } of clients)
        if (orders.length > MOST_ATTEMPTS * slices)
          breach(`${clientCode} is flooded: ${orders.length} orders`);
      return [...broken];
    },
  };
};
