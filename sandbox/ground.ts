import type { SandboxClock } from './clock';
import type { Exchange } from './exchange/exchange';
import type { Faults } from './http/faults';
import type { SandboxServer } from './http/server';
import type { Market } from './market/market';

/** What every feed, stream and service of the sandbox stands on. */
export interface Ground {
  clock: SandboxClock;
  market: Market;
  /** The brokers' clients, by client code, each with its own record of every order. */
  exchange: Exchange;
  faults: Faults;
  server: SandboxServer;
}
