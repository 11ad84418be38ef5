/*
 * Drives the program's gateway functions against a sandbox that plays the brokers, and checks both
 * what the functions return and what the sandbox's trading account then holds. One sandbox serves
 * the whole run, but the tests open their own trading accounts, so orders of one test do not show
 * up in another. A test gets a `TradingAccount`, derives from it the `BrokerAccount` record that
 * the gateway wants, and passes that record to the calls. The first block runs the same tests for
 * eight brokers, the next tests cover refusals and dealers, and the last block covers logging in,
 * where reading the order book proves that the token works.
 */
import { createHash } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import {
  catchErrors,
  fetchInteractiveLogin,
  fetchXtsBalance,
  fetchXtsCancelAllOrder,
  fetchXtsCancelOrder,
  fetchXtsModifyOrder,
  fetchXtsOrder,
  fetchXtsOrderBook,
  fetchXtsPositions,
  fetchXtsTradeBook,
  type LoginResult,
  type ModifyOrderRequest,
  type OrderRequest,
  xtsCancelAllPayloads,
} from '../../src/gateway';
import type { BrokerAccount, BrokersAlias } from '../../src/model';
import { oneTimeCode, type Sandbox, type TradingAccount } from '../index';
import { openSandbox } from '../testing/openSandbox';
import { orderRequest } from '../testing/orderRequest';
import { signIn } from '../testing/signIn';

/**
 * Assigned in `beforeAll`, so it may be read only inside hooks and tests; the tables given to
 * `describe.each` and `it.each` are built earlier, while it is still undefined.
 */
let sandbox: Sandbox;
beforeAll(async () => {
  sandbox = await openSandbox();
});
afterAll(() => sandbox.stop());

/**
 * The words that a change of an order uses for the two exchanges, NSE first. A broker that is
 * absent here gets 'NFO' and 'BFO' where the table is read.
 */
const exchangeWords: Partial<Record<BrokersAlias, [nse: string, bse: string]>> = {
  xts: ['NSEFO', 'BSEFO'],
  multitrade: ['NSEFO', 'BSEFO'],
  Kotak: ['nse_fo', 'bse_fo'],
};

/** Where the program looks for the rows of a book. */
const rowsIn = (reply: unknown): object[] => {
  // The order of the fallbacks matters: the inner lists `positionList` and `net` are tried before
  // the records around them, because those records are truthy too and would be taken in their
  // place. A reply of `{ data: [...] }` yields its `data`, and a bare array has neither `result`
  // nor `data` and so yields itself.
  const body = reply as Record<string, { positionList?: object[]; net?: object[] } | undefined>;
  const rows = body.result?.positionList ?? body.result ?? body.data?.net ?? body.data ?? body;
  // An empty array passes, while a record such as a refusal fails here instead of being counted as
  // rows later.
  expect(rows).toBeInstanceOf(Array);
  return rows as object[];
};

describe.each<BrokersAlias>([
  'xts',
  'Zerodha',
  'Upstox',
  'Kotak',
  'AngleOne',
  'multitrade',
  'Greek',
  'Kambala',
])('the program trades at %s', (broker) => {
  let client: TradingAccount;
  let account: BrokerAccount;
  // A new account for each test keeps the positions in `client.orders` predictable: the first
  // order placed is at index 0.
  beforeEach(() => {
    client = sandbox.exchange.open(broker);
    account = sandbox.brokerAccount(client);
  });

  it.each(['NIFTY 18AUG2026 CE 24500', 'SENSEX 13AUG2026 PE 80000'])(
    'orders and books of %s',
    async (symbol) => {
      const contract = sandbox.market.contract(symbol)!;
      const { lotSize, exchange } = contract.underlying;
      // The first order, for two lots, is filled at once and makes the trade and the position that
      // the books show later. The second, with a limit of 0.05, stays open, so that there is
      // something to change and cancel.
      await fetchXtsOrder(orderRequest(contract, broker, { orderQuantity: 2 * lotSize }), account);
      await fetchXtsOrder(orderRequest(contract, broker, { orderType: 'LIMIT', limitPrice: 0.05 }), account);
      expect(client.orders.map(({ status, limitPrice, tag }) => ({ status, limitPrice, tag }))).toEqual([
        { status: 'filled', limitPrice: 0, tag: 'PV' },
        { status: 'open', limitPrice: 0.05, tag: 'PV' },
      ]);

      // Index 1 is the limit order; the filled one at index 0 is left alone.
      const { id } = client.orders[1]!;
      await fetchXtsModifyOrder(
        {
          appOrderID: id,
          modifiedOrderType: 'LIMIT',
          modifiedLimitPrice: 0.1,
          modifiedOrderQuantity: 3 * lotSize,
          lotSize,
          modifiedStopPrice: 0,
          modifiedProductType: 'NRML',
          modifiedTimeInForce: 'DAY',
          modifiedDisclosedQuantity: 0,
          orderUniqueIdentifier: 'PV',
          instrument_token: contract.ids[broker],
          tradingSymbol: contract.symbols[broker],
          transactionType: 'BUY',
          exchangeSegment: (exchangeWords[broker] ?? ['NFO', 'BFO'])[exchange === 'NSE' ? 0 : 1],
        },
        account,
      );
      // The changed order keeps its place in the list and takes the new price and the full new
      // quantity, three lots, not three lots more.
      expect(client.orders[1]).toMatchObject({ status: 'replaced', limitPrice: 0.1, quantity: 3 * lotSize });
      // A replaced order must still be open to cancelling, under the same id as before the change.
      await fetchXtsCancelOrder(id, account);
      expect(client.orders[1]?.status).toBe('cancelled');

      const query = { clientId: account.client_code, isNetWise: true, userId: account.client_code };
      const books = [fetchXtsOrderBook, fetchXtsTradeBook, fetchXtsPositions].map((read) =>
        read(query, account),
      );
      // `Promise.all` keeps the order of its input, so the three names match the three functions
      // although the calls run side by side.
      const [orders, trades, positions] = (await Promise.all(books)).map(({ data }) => rowsIn(data));
      // The cancelled order stays in the order book, which makes two orders, but only the market
      // order traded, which makes one trade and one position.
      expect([orders, trades, positions].map((rows) => rows?.length)).toEqual([2, 1, 1]);
      // Ids may be numbers or texts depending on the broker; removing the quotes makes 123 and
      // "123" the same text, to match the row values that are turned into text below.
      const ownId = JSON.stringify(contract.ids[broker]).replaceAll('"', '');
      // Looks at the values of the row and not at its keys, because brokers name the fields
      // differently. The contract's id and the bought quantity must both be among them.
      expect(Object.values(positions?.[0] ?? {}).map(String)).toEqual(
        expect.arrayContaining([ownId, String(2 * lotSize)]),
      );
      expect(client.holdings()).toEqual({ [symbol]: 2 * lotSize });
      expect((await fetchXtsBalance(query, account)).data).toBeTruthy();
    },
  );

  it('cancels all that is open', async () => {
    const contract = sandbox.market.contract('NIFTY 18AUG2026 CE 24500')!;
    // Neither limit order is filled, so both are still open when the cancelling starts.
    for (const limitPrice of [0.05, 0.1]) {
      await fetchXtsOrder(orderRequest(contract, broker, { orderType: 'LIMIT', limitPrice }), account);
    }
    const ids = client.orders.map((order) => order.id);
    // XTS is called once for each of its payloads; the other brokers get a single call without a
    // body. All of them are given the ids of the orders.
    for (const body of broker === 'xts' ? xtsCancelAllPayloads : [null]) {
      await fetchXtsCancelAllOrder(body, account, ids);
    }
    expect(client.orders.map((order) => order.status)).toEqual(['cancelled', 'cancelled']);
  });

  it('refuses what the exchange does not take', async () => {
    const contract = sandbox.market.contract('NIFTY 18AUG2026 CE 24500')!;
    // Each entry spoils an otherwise valid request in its own way, so that a refusal can be put
    // down to that change alone.
    const wrongOrders: Partial<OrderRequest>[] = [
      { orderQuantity: 1885 },
      { orderQuantity: 66 },
      { exchangeInstrumentID: 1, tradingSymbol: 'NIFTY' },
      { orderType: 'LIMIT', limitPrice: 10.01 },
      // An Upstox id names its segment itself.
      ...(broker === 'Upstox' ? [] : [{ exchangeSegment: 'BSEFO' } as const]),
    ];
    for (const changes of wrongOrders) {
      // A refusal may arrive as a rejected promise or as an ordinary reply, so `catch` turns the
      // first into a value and one check serves both. `Not_Ok` is the word that the Kambala
      // service puts in `stat`.
      const reply = await fetchXtsOrder(orderRequest(contract, broker, changes), account).catch(
        (failure) => failure,
      );
      expect(JSON.stringify(reply)).toMatch(/error|Not_Ok/);
    }
    // A refused request must leave no order behind, not even one with the status 'rejected'.
    expect(client.orders).toEqual([]);
  });

  it('ends a session when the client logs in anew', async () => {
    // Called only for its effect on the session, hence the dropped result. `account` still carries
    // the earlier login, which must no longer be accepted.
    sandbox.brokerAccount(client);
    const reply = await fetchXtsBalance({ userId: account.client_code }, account).catch((failure) => failure);
    expect(JSON.stringify(reply)).toMatch(/error|Not_Ok/);
  });
});

it.each([
  ['Kambala', 'kambala'],
  ['AngleOne', 'angelone'],
  ['Kotak', 'kotak'],
] as const)('a change or cancel that %s refuses under status 200 is a failure', async (broker, service) => {
  // The account is new and has no orders; the refusal expected below is the one set with `faults`,
  // as its message shows.
  const account = sandbox.brokerAccount(sandbox.exchange.open(broker));
  const change = { appOrderID: '1', transactionType: 'BUY' } as ModifyOrderRequest;
  const endFault = sandbox.faults.set(service, { kind: 'refuse', status: 200, message: 'Too late' });
  // Without the catch the first rejection would end the wait. If a call wrongly succeeded, its
  // reply would land in `failures` and not match.
  const failures = await Promise.all([
    fetchXtsModifyOrder(change, account).catch(catchErrors),
    fetchXtsCancelOrder('1', account).catch(catchErrors),
  ]);
  // Lifts the fault only after both calls have settled, so that both meet it and no later test
  // does.
  endFault();
  // The service answers with status 200, yet the program has to report 400, so it must judge by
  // the body.
  expect(failures).toMatchObject(Array(2).fill({ message: 'Too late', statusCode: 400 }));
});

it('XTS takes stop-loss orders, and of a dealer only those that name the client', async () => {
  const client = sandbox.exchange.open('xts', { isDealer: true });
  const account = sandbox.brokerAccount(client);
  const contract = sandbox.market.contract('NIFTY 18AUG2026 CE 24500')!;
  // A sell stop: it wakes when the price falls to 5 and then sells for no less than 4.5, which is
  // why the limit lies below the stop price.
  const stop = { orderType: 'StopLimit', stopPrice: 5, limitPrice: 4.5, orderSide: 'SELL' } as const;
  await expect(fetchXtsOrder(orderRequest(contract, 'xts', stop), account)).rejects.toContain(
    'Invalid clientID',
  );
  // The same order with only the client's code added, which shows that its absence caused the
  // refusal above.
  await fetchXtsOrder(orderRequest(contract, 'xts', { ...stop, clientID: client.clientCode }), account);
  const rows = rowsIn((await fetchXtsOrderBook({ clientId: client.clientCode }, account)).data);
  expect(rows).toMatchObject([{ OrderType: 'StopLimit', OrderStatus: 'New', OrderStopPrice: 5 }]);
  await fetchXtsCancelOrder(client.orders[0]!.id, account);
  expect(client.orders[0]?.status).toBe('cancelled');
});

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

describe('the program logs in', () => {
  const login = async (account: Partial<BrokerAccount>) => {
    // The login notes on the record that it is given what a one-time code has earned.
    const reply = await fetchInteractiveLogin({ ...account });
    expect(reply).not.toHaveProperty('isError');
    // The token from the login goes into a copy of the record, and the order book is read with it.
    // A client who has just been opened has no orders, so callers expect an empty list.
    const books = { ...account, token: (reply as LoginResult).token_Data } as BrokerAccount;
    return rowsIn((await fetchXtsOrderBook({ clientId: account.client_code }, books)).data);
  };
  // A failed login does not reject: it resolves to a record with `isError` and a message.
  const fails = async (account: Partial<BrokerAccount>) =>
    expect(await fetchInteractiveLogin(account)).toMatchObject({
      isError: true,
      message: expect.any(String),
    });

  it.each([
    ['xts', 'XTS-Morvel', { InteractiveSecretKey: 'x' }],
    ['xts', 'XTS-IIFL', { InteractiveSecretKey: 'x' }],
    ['xts', 'XTS-JMFinance', { InteractiveApiKey: 'x' }],
    ['xts', 'XTS-NirmalBang', { totp: '000000' }],
    ['xts', 'XTS-OtherTOTP', { totp_secret: 'JBSWY3DPEHPK3PXP' }],
    ['Kotak', 'Kotak', { password: 'x' }],
    ['AngleOne', 'AngleOne', { totp: '000000' }],
    ['multitrade', 'Multitrade-JainamC', { InteractiveSecretKey: 'x' }],
    ['Greek', 'Morvel-Greek', { MarketSecretKey: 'x' }],
  ] as const)('%s: %s', async (broker, brokerServer, wrong) => {
    const client = sandbox.exchange.open(broker);
    // A server without an entry of its own in the settings borrows the addresses of
    // 'XTS-NirmalBang'. They are used only when the broker is 'xts'.
    const urls =
      sandbox.settings.gateway.servers![brokerServer] ?? sandbox.settings.gateway.servers!['XTS-NirmalBang'];
    const account = {
      ...sandbox.brokerAccount(client),
      brokerServer,
      role: 'primary',
      totp: oneTimeCode(client),
      ...(broker === 'xts' && { MarketUrl: urls?.marketUrl, InteractiveUrl: urls?.interactiveUrl }),
    };
    expect(await login(account)).toEqual([]);
    // The same record with a single credential replaced must fail, so that credential is really
    // checked.
    await fails({ ...account, ...wrong });
  });

  it('renews an AngelOne session without a code', async () => {
    const client = sandbox.exchange.open('AngleOne');
    // Unlike the table above, this adds no one-time code to the record.
    expect(await login({ ...sandbox.brokerAccount(client), is_preload: true })).toEqual([]);
  });

  it('Greek: a dealer, whose messages are wrapped', async () => {
    const client = sandbox.exchange.open('Greek', { isDealer: true });
    // The Greek service takes a dealer's query and sends the order book as base64, so the read
    // inside `login` tests the wrapping too.
    expect(await login({ ...sandbox.brokerAccount(client), isClient: 1 })).toEqual([]);
  });

  it('Zerodha: with what its login page hands out', async () => {
    const client = sandbox.exchange.open('Zerodha');
    const { InteractiveApiKey: key, InteractiveSecretKey: secret } = client.credentials;
    // The page must hand `redirect_params` back on the return address; its JSON value shows that
    // escaping survives the round trip.
    const query = new URLSearchParams({ v: '3', api_key: key, redirect_params: 'user_params={"id":7}' });
    const back = await signIn(`${sandbox.settings.app.brokerLoginPages.zerodha}?${query}`, client);
    expect(back.pathname).toMatch(/\/zerodha-redirect$/);
    expect(back.searchParams.get('user_params')).toBe('{"id":7}');
    const request_token = back.searchParams.get('request_token') ?? '';
    // Order matters: key, then request token, then secret, joined without separators and hashed.
    const checksum = sha256(key + request_token + secret);
    const account = { ...sandbox.brokerAccount(client), request_token, checksum };
    // This attempt leaves out the secret and must fail without using up the request token, because
    // the next line logs in with it. The last attempt repeats the successful one and fails, since
    // a token works once.
    await fails({ ...account, checksum: sha256(key + request_token) });
    expect(await login(account)).toEqual([]);
    await fails(account);
  });

  it('Kambala: with what its login page hands out', async () => {
    const client = sandbox.exchange.open('Kambala');
    const { interactiveUserId: user, InteractiveSecretKey: secret } = client.credentials;
    const page = `${sandbox.settings.app.brokerLoginPages.kambala}?client_id=${user}`;
    // Without a one-time code the sign-in does not reach the return address; the second visit
    // gives one and gets the login code.
    expect((await signIn(page, client)).protocol).toBe('nowhere:');
    const code = (await signIn(page, client, oneTimeCode(client))).searchParams.get('code') ?? '';
    const account = {
      ...sandbox.brokerAccount(client),
      payload: { code, checksum: sha256(user + secret + code) },
    };
    expect(await login(account)).toEqual([]);
    // The code was spent by the login above, so the very same record is now refused.
    await fails(account);
  });
});
