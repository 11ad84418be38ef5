// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../../sandbox';
import { BrokersAlias, brokerInstrumentMappings, isBrokerEnableTriggredKey } from '../../model';
import { atmValuesKey, quoteKey, syntheticFuturesPriceKey } from '../keys';
import { openDesktop } from '../testing/desktop';
import { openFeedPage } from '../testing/feedPage';
import { TestWorker } from '../testing/workers';

await vi.hoisted(() => import('../testing/nodeSockets'));

let sandbox: Sandbox;
let page: ReturnType<typeof openFeedPage>;

const priceOf = (broker: BrokersAlias, symbol: string) => {
  const contract = sandbox.market.contract(symbol)!;
  return {
    shown: page.cache.getQueryData(quoteKey(Number(contract.ids[broker]))),
    real: sandbox.market.price(contract),
  };
};

beforeEach(async () => {
  vi.stubGlobal('Worker', TestWorker);
  sandbox = await startSandbox();
});
afterEach(async () => {
  page.close();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

/** Opens the page and waits for the option chain. */
const openChain = async (broker: BrokersAlias) => {
  const account = broker === 'PaperTrade' ? undefined : sandbox.brokerAccount(sandbox.exchange.open(broker));
  page = openFeedPage(sandbox, account);
  await vi.waitFor(() => {
    expect(page.stores.instruments.atmPrice).toBeGreaterThan(0);
    expect(page.stores.instruments.strikePriceMapper.size).toBeGreaterThan(100);
  });
};

/** Moves NIFTY until its price has come all the way. */
const priceArrives = (broker: BrokersAlias, price: number) =>
  vi.waitFor(() => {
    sandbox.market.step({ NIFTY: price });
    expect(page.cache.getQueryData(quoteKey(brokerInstrumentMappings[broker].NIFTY!))).toBe(price);
  });

test.each(['xts', 'multitrade', 'PaperTrade'] as const)(
  'the whole picture of a market (%s)',
  async (broker) => {
    await openChain(broker);
    await priceArrives(broker, 24_812.35);
    await vi.waitFor(() => {
      expect(page.stores.instruments.atmPrice).toBe(24_800);
      const option = priceOf(broker, 'NIFTY 11AUG2026 CE 24800');
      expect(option.shown).toBe(option.real);
      const nifty = page.cache.getQueryData(atmValuesKey)?.NIFTY;
      expect(nifty).toMatchObject({ spotPrice: 24_812.35, initial_atm_Price: 24_800 });
      expect(nifty?.atmValue).toBeGreaterThan(0);
      expect(Number(page.cache.getQueryData(syntheticFuturesPriceKey))).toBeCloseTo(24_812, -1);
    });
  },
);

test('on the desktop the main process holds the XTS socket, and the page tells of its end', async () => {
  const leaveDesktop = openDesktop();
  await openChain('xts');
  // While accounts are being changed an end is no news.
  page.cache.setQueryData(isBrokerEnableTriggredKey, true);
  await sandbox.server.restart();
  await priceArrives('xts', 24_700);
  expect(page.text()).toBe('');
  page.cache.setQueryData(isBrokerEnableTriggredKey, false);

  await vi.waitFor(() => {
    sandbox.feeds.xts.disconnectAll();
    expect(page.text()).toBe(
      'Disconnected from market data feed by server, Regenerate token or press (Ctrl + R)',
    );
  });
  sandbox.faults.set('xtsmarket', { kind: 'dropReply', on: 'prices' });
  await vi.waitFor(() => {
    sandbox.market.step();
    expect(page.text()).toContain('transport close, Reconnecting market data feed...');
  });
  page.close();
  leaveDesktop();
});

test.each([
  { broker: BrokersAlias.Zerodha, ce: [22_500, 26_500], pe: [22_500, 26_500] },
  { broker: BrokersAlias.GREEK, ce: [23_500, 26_500], pe: [22_500, 24_500] },
  { broker: BrokersAlias.KAMBALA, ce: [23_500, 26_500], pe: [22_500, 24_500] },
])('$broker maps the strikes around the spot and finds the ATM strike', async ({ broker, ce, pe }) => {
  page = openFeedPage(sandbox, sandbox.brokerAccount(sandbox.exchange.open(broker)));
  const { cache, stores } = page;
  const id = (symbol: string) => Number(sandbox.market.contract(symbol)!.ids[broker]);
  cache.setQueryData(quoteKey(brokerInstrumentMappings[broker].NIFTY!), 24_012.35);
  cache.setQueryData(quoteKey(id('NIFTY 11AUG2026 CE 24000')), 120);
  cache.setQueryData(quoteKey(id('NIFTY 11AUG2026 PE 24000')), 95);

  await vi.waitFor(() => expect(stores.instruments.atmPrice).toBe(24_050));
  const { strikePriceMapper, initialAtmPrice } = stores.instruments;
  expect(initialAtmPrice).toBe(24_000);
  expect(strikePriceMapper.get('24000CE')).toBe(id('NIFTY 11AUG2026 CE 24000'));
  const reach = (type: string) => {
    const keys = [...strikePriceMapper.keys()].filter((key) => key.endsWith(type));
    const strikes = keys.map((key) => Number.parseInt(key, 10));
    return [Math.min(...strikes), Math.max(...strikes)];
  };
  expect([reach('CE'), reach('PE')]).toEqual([ce, pe]);

  cache.setQueryData(quoteKey(brokerInstrumentMappings[broker].NIFTY!), 24_020);
  await vi.waitFor(() => expect(stores.instruments.strikePriceMapper).toBe(strikePriceMapper));
});
