import type { Fault, Order, Sandbox, TradingAccount } from '../../../../sandbox';
import { Refusal } from '../../../../sandbox/refusal';
import { BrokersAlias } from '../../../model';
import { lives as pages } from '../common/pageLife';
import { refusePaperOrders } from '../refusePaperOrders';
import type { Lives } from './lives';

export interface Scene {
  sandbox: Sandbox;
  client: TradingAccount;
  family?: TradingAccount;
  lives: Lives;
  lasts: number;
}

interface OutsideFault {
  /** The page is loaded anew just when the fault begins. */
  atReload?: true;
  /** The fault needs a family account. */
  atFamily?: true;
  /** The fault only joins another one. The seed chooses a life's first fault by its place in this list. */
  isSecond?: true;
  /** The fault is an order service that hangs, which has dice of its own. */
  isHang?: true;
  /** The fault is a slow login or a session that nobody saves. These have dice of their own. */
  isLogin?: true;
  /** Only a trader on paper meets the fault. */
  isOnPaper?: true;
  /** The kinds of primary that can meet the fault. */
  kinds?: readonly BrokersAlias[];
  /** Begins the fault. Returns what ends it. */
  begin(scene: Scene): (() => unknown) | undefined;
}

const outside = <Answer>(deed: () => Answer): Answer => pages.exit(deed);

const serviceOf = ({ broker }: TradingAccount) => (broker === 'AngleOne' ? 'angelone' : broker.toLowerCase());

/** The brokers whose sessions open by themselves when the page starts. */
const SELF_LOGGED = [BrokersAlias.XTS, BrokersAlias.MULTITRADE, BrokersAlias.GREEK, BrokersAlias.KOTAK];
const LOGGED_IN_BY_USER = [BrokersAlias.Zerodha, BrokersAlias.UPSTOX, BrokersAlias.KAMBALA];
const LOGIN = /user\/session|connect\/login|getSessionId|sessiontoken|tradeApiValidate/;
const BOOKS =
  /GET .*(\/orders|\/trade|retrieve-all|get-trades|OrderBook|TradeBook)|POST .*(OrderBook|TradeBook)/;

const PLACING = /POST .*(\/orders|placeOrder|NewOrderRequest|ms\/place|order\/place)$|POST .*regular/i;

const onPaper = (fault: Fault): OutsideFault => ({
  isOnPaper: true,
  begin: ({ sandbox }) => sandbox.faults.set('pavona', { ...fault, on: 'POST /pavona/orders' }),
});

const atService = (service: (scene: Scene) => string, fault: (scene: Scene) => Fault): OutsideFault => ({
  atReload: true,
  begin: (scene) => scene.sandbox.faults.set(service(scene), fault(scene)),
});
const refuseOrders = (client: TradingAccount) => {
  const place = client.place;
  client.place = () => {
    throw new Refusal('RMS: blocked');
  };
  return () => {
    client.place = place;
  };
};
const hangOrders = (sandbox: Sandbox, client: TradingAccount) => {
  const ends = [
    refuseOrders(client),
    sandbox.faults.set(serviceOf(client), { kind: 'late', on: PLACING, delay: 25_000 }),
  ];
  return () => {
    for (const end of ends) end();
  };
};
const broker = ({ client }: Scene) => serviceOf(client);

const atLogin = (service: (scene: Scene) => string, fault: Fault): OutsideFault => ({
  ...atService(service, () => fault),
  isLogin: true,
  kinds: SELF_LOGGED,
});

/** What can happen around a page. Whatever it is, no stop may be dead in silence. */
export const faults: Record<string, OutsideFault> = {
  'nothing but a reload': { atReload: true, begin: () => {} },
  'sessions not saved': {
    ...atService(
      () => 'pavona',
      () => ({ kind: 'refuse', on: 'upsert-multiple', times: 1, status: 502 }),
    ),
    kinds: SELF_LOGGED,
  },
  'login without an answer': {
    ...atService(broker, () => ({ kind: 'late', on: LOGIN, times: 1, delay: 12_000 })),
    kinds: SELF_LOGGED,
  },
  'an instrument file fails': atService(
    () => 'instruments',
    ({ client }) => ({ kind: 'refuse', on: client.broker === 'xts' ? 'zerodha_' : 'weekly_', status: 503 }),
  ),
  'positions cannot be read': atService(broker, () => ({ kind: 'refuse', on: /position/i, status: 503 })),
  'books answer late': atService(broker, () => ({ kind: 'late', on: BOOKS, delay: 40_000 })),
  'price login is slow': {
    ...atService(
      () => 'xtsmarket',
      () => ({ kind: 'late', on: 'auth/login', delay: 12_000 }),
    ),
    kinds: [BrokersAlias.XTS],
  },
  'a stray 403': atService(
    () => 'pavona',
    () => ({ kind: 'refuse', on: '/auth/preload', times: 1, status: 403 }),
  ),
  'account service away': atService(
    () => 'pavona',
    () => ({ kind: 'refuse', on: '/auth/preload', status: 503 }),
  ),
  'the session ends': { begin: ({ sandbox, client }) => void sandbox.exchange.login(client) },
  'the first start of a day finds no instrument files': {
    atReload: true,
    begin: ({ sandbox, lives }) => {
      lives.forgetFiles();
      return sandbox.faults.set('instruments', { kind: 'refuse', status: 503 });
    },
  },
  'orders are refused': { begin: ({ client }) => refuseOrders(client) },
  'the family’s orders are refused': { atFamily: true, begin: ({ family }) => refuseOrders(family!) },
  'no network': {
    begin: ({ sandbox, lasts }) => {
      // The browser hears that the network is back before anything answers. The server does not end with the page.
      void outside(() => sandbox.server.restart(lasts + 3000));
      dispatchEvent(new Event('offline'));
      return () => dispatchEvent(new Event('online'));
    },
  },
  'an uncaught error': {
    begin: () => {
      // While a page loads, nothing listens for errors, and the test would fail for this one.
      const passBy = () => {};
      addEventListener('error', passBy);
      dispatchEvent(new ErrorEvent('error', { error: new Error('no such row'), message: 'no such row' }));
      removeEventListener('error', passBy);
    },
  },
  'another copy goes to paper': {
    begin: ({ sandbox, lives }) => {
      const { store } = sandbox.accountService;
      const user = store.byEmail('head@family.test')!;
      store.save({ id: user.id, settings: { ...user.settings, isPaperMode: 1 } });
      lives.saveSettings();
    },
  },
  'a second page': {
    begin: ({ lives }) => void lives.openSecond(),
    // At the other brokers, the new page ends the old one's session.
    kinds: LOGGED_IN_BY_USER,
  },
  'orders are taken and cancelled later': {
    isSecond: true,
    begin: ({ client }) => {
      client.depth = 0;
      const cancelLater = (order: Order, change: string) => {
        const cancel = () => client.cancelAll((each) => each === order);
        if (change === 'new') outside(() => setTimeout(cancel, 4000));
      };
      client.on('order', cancelLater);
      return () => {
        client.off('order', cancelLater);
        client.depth = Number.POSITIVE_INFINITY;
        client.matchAll();
      };
    },
  },
  'orders hang and are refused': {
    isHang: true,
    begin: ({ sandbox, client }) => hangOrders(sandbox, client),
  },
  'the family’s orders hang and are refused': {
    ...{ isHang: true, atFamily: true },
    begin: ({ sandbox, family }) => hangOrders(sandbox, family!),
  },
  'the login is slow': atLogin(broker, { kind: 'slow', on: LOGIN, delay: 8000 }),
  'the login server is stuck': atLogin(broker, { kind: 'slow', on: LOGIN, delay: 25_000 }),
  'sessions are saved slowly': atLogin(() => 'pavona', {
    kind: 'slow',
    on: 'upsert-multiple',
    delay: 40_000,
  }),
  'sessions cannot be saved': atLogin(() => 'pavona', { kind: 'refuse', on: 'upsert-multiple', status: 500 }),
  'paper orders are refused': {
    isOnPaper: true,
    begin: ({ sandbox }) => refusePaperOrders(sandbox, { delay: () => 1500 }),
  },
  'paper orders do not arrive': onPaper({ kind: 'dropRequest' }),
  'paper orders are taken without an answer': onPaper({ kind: 'dropReply' }),
};
