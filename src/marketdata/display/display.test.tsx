// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox } from '../../../sandbox';
import { quoteKey } from '../keys';
import { openFeedPage } from '../testing/feedPage';
import { TestWorker } from '../testing/workers';
import { AtmStraddleLabel } from './AtmStraddleLabel';
import { PositionLtpRefresh } from './PositionLtpRefresh';
import { SyntheticFutureBox } from './SyntheticFutureBox';

await vi.hoisted(() => import('../testing/nodeSockets'));

let sandbox: Sandbox;

beforeEach(async () => {
  vi.stubGlobal('Worker', TestWorker);
  sandbox = await startSandbox();
});
afterEach(async () => {
  cleanup();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

test('the ATM straddle and the synthetic future follow the prices of their legs', async () => {
  const account = sandbox.brokerAccount(sandbox.exchange.open('Zerodha'));
  const { cache, stores, text } = openFeedPage(
    sandbox,
    account,
    <>
      <AtmStraddleLabel />
      <SyntheticFutureBox />
    </>,
  );
  await vi.waitFor(() => expect(stores.instruments.instrumentExpiry).not.toBe(''));
  act(() => {
    stores.instruments.setAtmPrice(24_500);
    stores.instruments.setStrikePriceMapper(
      new Map([
        ['24500CE', 1],
        ['24500PE', 2],
      ]),
    );
    cache.setQueryData(quoteKey(1), 130.4);
  });
  await vi.waitFor(() => expect(text()).toContain('0.00 (24500)'));
  act(() => void cache.setQueryData(quoteKey(2), 115.2));
  await vi.waitFor(() => expect(text()).toContain('245.60 (24500)'));
  const box = screen.getByRole('textbox', { name: 'Syn. Fut.' });
  await vi.waitFor(() => expect(box).toHaveProperty('value', '24515.20'));
});

test("a position without a price asks the primary's feed for it", async () => {
  const client = sandbox.exchange.open('xts');
  const tradingSymbol = 'NIFTY 25AUG2026 CE 26000';
  const marketFeedId = Number(sandbox.market.contract(tradingSymbol)!.ids.xts);
  const { stores, text } = openFeedPage(
    sandbox,
    sandbox.brokerAccount(client),
    <PositionLtpRefresh value={{ tradingSymbol, instrumentId: 7, marketFeedId }} />,
  );
  await vi.waitFor(() => expect(stores.tokens.subScribedInstruments.length).toBeGreaterThan(40));
  act(() => stores.instruments.setPositionBroker({ ...stores.instruments.primaryBroker, id: 2 }));
  fireEvent.click(screen.getByTitle('Refresh'));
  const price = sandbox.market.price(sandbox.market.contract(tradingSymbol)!);
  await vi.waitFor(() => expect(text()).toBe(String(price)));
  await expect.poll(() => sandbox.feeds.xts.subscriptionsOf(client.clientCode)).toContain(marketFeedId);
});
