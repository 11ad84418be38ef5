import type { Query, QueryClient } from '@tanstack/react-query';
import { vi } from 'vitest';
import type { Sandbox, TradingAccount } from '../../../sandbox';
import { openDesktop } from '../../marketdata/testing/desktop';
import { BrokersAlias, positionsStoryKey } from '../../model';
import { ipcBridge } from '../../shell/bridge/page';

export const LIVE_KINDS = Object.values(BrokersAlias).filter((kind) => kind !== BrokersAlias.PAPERTRADE);

/** The clients as the program's accounts, with ids from 1; the first is the primary. */
export const accountsOf = (sandbox: Sandbox, clients: TradingAccount[]) =>
  clients.map((client, place) => ({
    ...sandbox.brokerAccount(client, place + 1),
    ...(place === 0 && { role: 'primary' }),
  }));

/** A desktop on which XTS events come as pushes, so that no worker is needed. Returns what ends it. */
export const openPlainDesktop = (): (() => void) => {
  const close = openDesktop();
  Reflect.deleteProperty(ipcBridge()!, 'requestPort');
  return close;
};

const isAskedByLine = (): boolean => /openLine|main.sockets/.test(new Error().stack ?? '');

/** Lets lost lines come back after a tenth of a second in place of five seconds. */
export const hurryReconnects = (): void => {
  const original = globalThis.setTimeout;
  const hurried = (run: () => void, delay?: number, ...values: []) =>
    original(run, delay === 5000 && isAskedByLine() ? 100 : delay, ...values);
  vi.stubGlobal('setTimeout', Object.assign(hurried, original));
};

/** The books alone: entries that the cache never reads itself count as being fetched for good. */
export const BOOKS = {
  predicate: ({ queryKey }: Query) => /^(orderBook|tradebook|positions)$/.test(String(queryKey[2])),
};

/** After a day full of faults the books may be asked for again and again for a minute. */
const QUIET_PATIENCE_MS = 200_000;

/** Waits until every line stands and the books that its join has asked for are read. */
export const allAreLive = async (
  sandbox: Sandbox,
  clients: TradingAccount[],
  { cache }: { cache: QueryClient },
): Promise<void> => {
  let quietLooks = 0;
  await vi.waitUntil(() => {
    const isLive = (client: TradingAccount, place: number) =>
      sandbox.orderStreams.isHeard(client) && cache.getQueryData(positionsStoryKey(place + 1));
    quietLooks = clients.every(isLive) && cache.isFetching(BOOKS) === 0 ? quietLooks + 1 : 0;
    return quietLooks >= 3;
  }, QUIET_PATIENCE_MS);
};
