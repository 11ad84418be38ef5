import type { TradingAccount } from '../../../../sandbox';
import { now } from '../../../model';
import { diary } from '../days/diary';

/** How long a passed stop may take, and how long its trader may not know that it does not act. */
const PATIENCE_MS = 12_000;
/** A broker that refuses everything is not to be flooded. */
const MOST_ATTEMPTS = 15;

interface Shown {
  /** The notices that stay, with the account that each is about. */
  standing(): string[];
  /** What stands in place of the dashboard, if anything does. */
  screen(): string;
}

/** Of a screen that hides everything the trader has to be told that his stops do not act. */
const tellsOfStops = (screen: string) => /stop loss\w*[^.]* (do not|cannot|can’t|don’t)/i.test(screen);

/**
 * No stop is dead in silence: once the market has passed it, it closes within some seconds, or a standing notice says
 * what is missing. It knows the brokers' books and what the screen shows, and nothing of the program.
 */
export const watchStop = (
  clients: readonly TradingAccount[],
  symbol: string,
  { standing, screen }: Shown,
) => {
  const broken = new Set<string>();
  const breach = (what: string) => {
    if (!broken.has(what)) diary.note(`BROKEN ${what}`);
    broken.add(what);
  };
  const held = (client: TradingAccount) => client.holdings()[symbol] ?? 0;
  const isClosed = () => clients.every((client) => held(client) === 0);
  let silentSince: number | undefined;
  let helpedAt: number | undefined;
  let timer: ReturnType<typeof setInterval> | undefined;

  const look = () => {
    for (const client of clients) if (held(client) > 0) breach(`${client.clientCode} is turned round`);
    const shown = screen();
    // Where the primary's stop cannot act, the family waits for it.
    const open = clients.find((client) => held(client) !== 0);
    const isNamed = () => standing().some((notice) => notice.includes(open!.clientCode));
    if (!open || (shown ? tellsOfStops(shown) : isNamed())) silentSince = undefined;
    else silentSince ??= now();
    if (silentSince !== undefined && now() - silentSince > PATIENCE_MS)
      breach(shown ? `dead behind a screen: ${shown.slice(0, 30)}` : 'dead in silence');
  };
  return {
    isClosed,
    begin: () => {
      timer = setInterval(look, 500);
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
        if (orders.length > MOST_ATTEMPTS) breach(`${clientCode} is flooded: ${orders.length} orders`);
      return [...broken];
    },
  };
};
