import { createHash } from 'node:crypto';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { demoUsers, oneTimeCode, type Sandbox, type TradingAccount } from '../../sandbox';
import { openSandbox } from '../../sandbox/testing/openSandbox';
import { signIn } from '../../sandbox/testing/signIn';
import { connectMainGateway } from '../main/gateway';
import { registerIpcGroups } from '../main/requests';
import type { BrokerAccount } from '../model';
import { BrokersAlias } from '../model/records';
import { FakePlatform } from '../shell/platform/testing/fakePlatform';
import { catchErrors, getOrderId, reasonOf } from './brokerReplies';
import { brokerRequests } from './brokerRequests';
import { change, limitOrder } from './brokers/testing/wire';
import type { GatewayRequests } from './channels';
import { fetchClient } from './fetchClient';
import type { ApiReply, LoginResult, OrderRequest } from './records';
import { callAPI } from './requestCore';
import { connectGateway } from './surroundings';

let sandbox: Sandbox;
const platform = new FakePlatform();
const window = platform.openWindow({ page: 'index' });

beforeAll(async () => {
  sandbox = await openSandbox();
  registerIpcGroups(platform);
});
afterAll(() => sandbox.stop());

type Ask = <Name extends keyof GatewayRequests>(
  name: Name,
  ...values: Parameters<GatewayRequests[Name]>
) => Promise<ReturnType<GatewayRequests[Name]>>;

const roads: { road: string; connect: () => void; ask: Ask }[] = [
  {
    road: 'from a page through the main process',
    connect: () => connectMainGateway(() => window),
    ask: (name, ...values) => platform.invoke(window, name, ...structuredClone(values)),
  },
  {
    road: 'from a plain browser',
    connect: () => connectGateway({ http: fetchClient, log: () => {}, reportSubscriptionLimit: () => {} }),
    ask: (name, ...values) => brokerRequests[name](...values),
  },
];

const sha256 = (...parts: (string | undefined)[]) =>
  createHash('sha256').update(parts.join('')).digest('hex');

/** What an account needs for its login besides its credentials. */
const loginFields = async (client: TradingAccount): Promise<Partial<BrokerAccount>> => {
  const { interactiveUserId, InteractiveApiKey, InteractiveSecretKey } = client.credentials;
  const pages = sandbox.settings.app.brokerLoginPages;
  switch (client.broker) {
    case 'AngleOne':
      return { totp: oneTimeCode(client) };
    case 'Zerodha': {
      const back = await signIn(`${pages.zerodha}?v=3&api_key=${InteractiveApiKey}`, client);
      const request_token = back.searchParams.get('request_token')!;
      return { request_token, checksum: sha256(InteractiveApiKey, request_token, InteractiveSecretKey) };
    }
    case 'Kambala': {
      const back = await signIn(
        `${pages.kambala}?client_id=${interactiveUserId}`,
        client,
        oneTimeCode(client),
      );
      const code = back.searchParams.get('code')!;
      return { payload: { code, checksum: sha256(interactiveUserId, InteractiveSecretKey, code) } };
    }
    default:
      return {};
  }
};

/** The rows of an order book, whatever its broker. */
const rowsOf = ({ data }: ApiReply): Record<string, string>[] => {
  const reply = data as Record<'result' | 'data', Record<string, string>[]>;
  return Array.isArray(reply) ? reply : (reply.result ?? reply.data);
};

const ownSymbol: BrokersAlias[] = ['Kambala', 'Kotak', 'AngleOne', 'Zerodha'];
const brokers = Object.values(BrokersAlias).filter((broker) => broker !== 'PaperTrade');
const clients = [
  ...brokers.map((broker) => ({ name: broker, broker, isDealer: false })),
  ...(['xts', 'Greek'] as const).map((broker) => ({ name: `a dealer at ${broker}`, broker, isDealer: true })),
];

describe.each(roads)('$road', ({ connect, ask }) => {
  beforeAll(connect);

  test.each(clients)('$name logs in, trades and tells what it has', async ({ broker, isDealer }) => {
    const client = sandbox.exchange.open(broker, { isDealer });
    const account = { ...sandbox.brokerAccount(client), role: 'primary' };
    if (broker !== 'Upstox') {
      const login = await ask('fetchInteractiveLogin', {
        ...account,
        token: undefined,
        ...(await loginFields(client)),
      });
      expect(login).not.toHaveProperty('isError');
      account.token = (login as LoginResult).token_Data;
    }

    const contract = sandbox.market.contracts.find(({ symbol }) => symbol.startsWith('SENSEX'))!;
    const { ids, symbols, underlying } = contract;
    const tradingSymbol = ownSymbol.includes(broker) ? symbols[broker] : contract.symbol;
    const order: OrderRequest = {
      ...limitOrder,
      exchangeSegment: 'BSEFO',
      exchangeInstrumentID: ids[broker],
      tradingSymbol,
      orderQuantity: 2 * underlying.lotSize,
      lotSize: underlying.lotSize,
      limitPrice: 1.05,
      clientID: isDealer ? client.clientCode : '*****',
      orderUniqueIdentifier: 'PV',
    };
    const place = (terms?: Partial<OrderRequest>) =>
      ask('fetchXtsOrder', { reqPayload: { ...order, ...terms }, broker: account });
    const book = () =>
      ask('fetchXtsOrderBook', { reqPayload: { clientId: account.client_code }, broker: account });

    const placed = await place();
    const [row] = rowsOf(await book());
    const orderId = getOrderId(placed, broker) || row!.gorderid!;
    expect(client.order(orderId)).toMatchObject({ status: 'open', side: 'BUY', limitPrice: 1.05, tag: 'PV' });

    await ask('fetchXtsModifyOrder', {
      reqPayload: {
        ...change,
        appOrderID: orderId,
        modifiedLimitPrice: 1.1,
        modifiedOrderQuantity: order.orderQuantity,
        lotSize: underlying.lotSize,
        instrument_token: ids[broker],
        tradingSymbol,
        transactionType: row!.trnsTp ?? row!.trantype ?? 'BUY',
        exchangeSegment: row!.exSeg ?? row!.exchange ?? row!.exch,
      },
      broker: account,
    });
    expect(client.order(orderId)).toMatchObject({ status: 'replaced', limitPrice: 1.1 });
    await ask('fetchXtsCancelOrder', { reqPayload: orderId, broker: account });

    await place();
    await place();
    const order_ids = client.orders.slice(1).map(({ id }) => id);
    const reqPayload = broker === 'xts' ? { exchangeSegment: 'BSEFO', exchangeInstrumentID: 0 } : null;
    await ask('fetchXtsCancelAllOrder', { reqPayload, order_ids, broker: account });
    expect(client.orders.map(({ status }) => status)).toEqual(['cancelled', 'cancelled', 'cancelled']);

    await place({ orderType: 'MARKET', limitPrice: 0, orderSide: 'SELL' });
    const clientId = account.client_code;
    const trades = await ask('fetchXtsTradeBook', { reqPayload: { clientId }, broker: account });
    expect(rowsOf(trades)).toHaveLength(1);
    const positions = await ask('fetchXtsPositions', {
      reqPayload: { clientId, isNetWise: 1 },
      broker: account,
    });
    expect(JSON.stringify(positions)).toContain(String(order.orderQuantity));
    const funds = await ask('fetchXtsBalance', { reqPayload: { userId: clientId }, broker: account });
    expect(JSON.stringify(funds)).toMatch(/\d{5}/);
  });

  test('PaperTrade keeps its orders at the account service', async () => {
    const { access_token } = await callAPI<{ access_token: string }>({
      url: `${sandbox.settings.account.python_server_url}/auth/login`,
      data: { email: demoUsers[0]!.email, password: demoUsers[0]!.password },
    });
    const broker = { id: -1, brokerName: 'PaperTrade', token: { access_token } } as BrokerAccount;
    const contract = sandbox.market.contracts[0]!;
    const reqPayload: OrderRequest = {
      ...limitOrder,
      exchangeInstrumentID: contract.ids.PaperTrade,
      tradingSymbol: contract.symbol,
    };
    const newestOrder = async () =>
      rowsOf(await ask('fetchXtsOrderBook', { reqPayload: {}, broker })).at(-1)!;

    await ask('fetchXtsOrder', { reqPayload, broker });
    const order = await newestOrder();
    expect(order).toMatchObject({ tradingsymbol: contract.symbol, status: 'New' });
    await ask('fetchXtsCancelOrder', { reqPayload: order.order_id!, broker });
    expect(await newestOrder()).toMatchObject({ order_id: order.order_id, status: 'Cancelled' });
  });

  test.each(brokers)('%s fails in words that can be shown', async (broker) => {
    const client = sandbox.exchange.open(broker);
    const account = sandbox.brokerAccount(client);
    const login = { ...account, ...(await loginFields(client)) };
    const service = broker === 'AngleOne' ? 'angelone' : broker.toLowerCase();
    const place = () => ask('fetchXtsOrder', { reqPayload: limitOrder, broker: account });

    for (const kind of ['refuse', 'dropRequest', 'dropReply'] as const) {
      const repair = sandbox.faults.set(service, { kind, status: 500, message: 'Closed for today' });
      const failure = catchErrors(await place().then(() => 'no failure', String));
      const words = kind === 'refuse' ? /^Closed for today$/ : /./;
      expect([failure.isError, reasonOf(failure)]).toEqual([true, expect.stringMatching(words)]);
      expect(failure.statusCode).toBe(kind === 'refuse' ? 500 : undefined);
      const failed = await ask('fetchInteractiveLogin', login);
      // Upstox opens its sessions elsewhere.
      if (broker === 'Upstox') expect(failed).toHaveProperty('isError');
      else
        expect(failed).toMatchObject({
          isError: true,
          message: expect.stringMatching(kind === 'refuse' ? words : /^The broker cannot be reached: ./),
          isUnanswered: kind !== 'refuse',
        });
      repair();
    }

    const repair = sandbox.faults.set(service, { kind: 'garbage' });
    expect(await place()).toEqual({ data: expect.any(String) });
    expect(await ask('fetchInteractiveLogin', login)).toMatchObject({ isError: true });
    repair();
  });
});
