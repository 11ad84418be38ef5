import type { BrokerAccount, DeploymentSettings } from '../src/model';
import { brokerAccount, openTokens } from './brokers/accounts';
import { angelOne } from './brokers/angelOne';
import type { World } from './brokers/broker';
import { greek } from './brokers/greek';
import { kambala } from './brokers/kambala';
import { kotak } from './brokers/kotak';
import { multiTrade } from './brokers/multiTrade';
import { SignIns } from './brokers/signIn';
import { upstox } from './brokers/upstox';
import { xts } from './brokers/xts';
import { zerodha } from './brokers/zerodha';
import { SandboxClock } from './clock';
import { openDemo } from './demo';
import { Exchange } from './exchange/exchange';
import type { TradingAccount } from './exchange/tradingAccount';
import { type Feeds, openFeeds } from './feeds';
import type { Ground } from './ground';
import { Faults } from './http/faults';
import { SandboxServer } from './http/server';
import { isTradingTime, Market } from './market/market';
import { type OrderStreams, openOrderStreams } from './orderStreams';
import { seededRandom } from './random';
import { AccountService } from './services/accountService';
import { controls } from './services/controls';
import { instrumentFiles } from './services/instrumentFiles';
import { ipEcho, logService, referenceClock } from './services/smallServices';
import { UserStore } from './services/userStore';
import { sandboxSettings } from './settings';

export { type DemoUser, demoUsers } from './demo';
export { oneTimeCode } from './exchange/oneTimeCode';
export type { Order, Position, TradingAccount } from './exchange/tradingAccount';
export { SELF_TRADE } from './exchange/tradingAccount';
export type { Fault, FaultKind } from './http/faults';
export type { Contract } from './market/contracts';

export interface SandboxOptions {
  /** Port of the HTTP server; a free one when absent. */
  port?: number;
  /** The same seed gives the same market and the same answers. */
  seed?: number;
  /** Where the clock starts; when absent on a Monday at ten, the day before an expiry. */
  time?: number | string;
  /** Milliseconds between two moves of the market. Without it only `market.step()` moves it. */
  tickEvery?: number;
  /** File that keeps the account service's data; without it they end with the sandbox. */
  dataFile?: string;
  /** Where the program's pages are served to a browser, if they are. */
  webAddress?: string;
  /** Hears of every mail that the account service sends. */
  onMail?: (mail: Mail) => void;
}

interface Mail {
  to: string;
  text: string;
}

/** A whole market on loopback: every service outside the program, and the controls that move them. */
export interface Sandbox extends Ground {
  url: string;
  /** Every address, key and pass phrase that the program needs here. */
  settings: DeploymentSettings;
  accountService: AccountService;
  feeds: Feeds;
  orderStreams: OrderStreams;
  /** What the account service has mailed to its users. */
  mails: Mail[];
  /** Every line that reached the hosted log service. */
  logs: unknown[];
  /** A client as the program keeps it, logged in at its broker. */
  brokerAccount(client: TradingAccount, id?: number): BrokerAccount;
  stop(): Promise<void>;
}

/** Opens the market. `stop` closes it and gives the program the system's clock back. */
export const startSandbox = async (options: SandboxOptions = {}): Promise<Sandbox> => {
  const { seed = 1, time = '2026-08-10T10:00:00', port, tickEvery, dataFile } = options;
  const clock = new SandboxClock(new Date(time).getTime());
  const random = seededRandom(seed);
  const faults = new Faults(random);
  const market = new Market(seed, clock.now());
  clock.on('change', () => market.followClock());
  const exchange = new Exchange(market, seed);
  const server = new SandboxServer(faults);
  const url = `http://127.0.0.1:${await server.start(port)}`;
  const webAddress = options.webAddress ?? `${url}/web`;
  const greekPorts = {
    Apollo_Port: await server.openPort('/apollo'),
    Iris_Port: await server.openPort('/iris'),
  };
  const world: World = { market, exchange, random, signIns: new SignIns(), greekPorts, url, webAddress };

  const mails: Mail[] = [];
  const logs: unknown[] = [];
  const store = new UserStore(dataFile);
  const accountService = new AccountService(world, store, (mail) => {
    mails.push(mail);
    options.onMail?.(mail);
  });
  const feeds = openFeeds({ server, market, exchange, faults });
  const orderStreams = openOrderStreams({ ...world, server, faults });
  openDemo(world, store, accountService);
  store.startWriting();

  const sandbox = {
    url,
    settings: sandboxSettings(url, webAddress),
    clock,
    market,
    exchange,
    faults,
    server,
    accountService,
    feeds,
    orderStreams,
    mails,
    logs,
    brokerAccount: (client: TradingAccount, id = 1) => ({
      ...brokerAccount(url, client, id),
      token: openTokens(world, client),
    }),
  };
  const brokers = [xts, zerodha, upstox, kotak, angelOne, kambala, greek, multiTrade];
  for (const broker of brokers) server.serve(broker(world));
  for (const service of [
    accountService.service,
    instrumentFiles(market),
    referenceClock(clock),
    ipEcho(),
    logService(logs),
    controls(sandbox),
  ]) {
    server.serve(service);
  }

  const ticking = tickEvery ? setInterval(() => isTradingTime() && market.step(), tickEvery) : undefined;
  return {
    ...sandbox,
    stop: async () => {
      clearInterval(ticking);
      await server.stop();
      clock.end();
    },
  };
};
