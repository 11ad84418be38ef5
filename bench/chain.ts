import type { Page } from 'puppeteer-core';
import { request } from 'undici';
import { type Desktop, openDesktop, until } from '../e2e/harness';
import { signIn } from '../e2e/signIn';
import type { TradingAccount } from '../sandbox';
import { orderRequest } from '../sandbox/testing/orderRequest';
import { connectGateway, fetchXtsOrder, type HttpRequest } from '../src/gateway';
import { nodeHttpClient } from '../src/gateway/main';
import { applyDeploymentSettings } from '../src/model';
import { type Figure, median } from './testing/figure';
import { frameFigures, movePrices, watchFrames } from './testing/livePrices';

const SECONDS = 10;
const ORDERS = 40;

/** The option chain of the live demo user, with the whole program behind it. */
export const chain = async (): Promise<Figure[]> => {
  const desktop = await openDesktop();
  const { mainPage: page, sandbox } = desktop;
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  const [primary] = [...sandbox.exchange.accounts.values()] as [TradingAccount];
  const orderDelay = await measureOrders(desktop, primary);

  await watchCommits(page);
  const isSubscribed = () => sandbox.feeds.xts.subscriptionsOf(primary.clientCode).length > 40;
  await until(isSubscribed, 30_000);
  const stopPrices = movePrices(desktop, primary);
  await page.evaluate(watchFrames, 1);
  const frames = await page.evaluate(watchFrames, SECONDS);
  const drawnCells = await page.evaluate(compareDrawn, 3);
  stopPrices();
  await desktop.stop();
  return [
    ...frameFigures('Chain at 5,000 prices a second', frames),
    { name: 'Chain: cells drawn, over cells changed', value: drawnCells, unit: 'x', atMost: 1.2 },
    { name: 'Chain: from key to broker, less a bare request', value: orderDelay, unit: 'ms', atMost: 5 },
  ];
};

interface Fiber {
  child: Fiber | null;
  sibling: Fiber | null;
  alternate: Fiber | null;
  stateNode: unknown;
  flags: number;
}

type CommitWatcher = { onCommit?: (root: { current: Fiber }) => void };

/** React tells its developer tools of everything that it has drawn, if they are there before it. */
const watchCommits = async (page: Page) => {
  await page.evaluateOnNewDocument(() => {
    const watcher: CommitWatcher = {};
    Object.assign(globalThis, {
      watcher,
      __REACT_DEVTOOLS_GLOBAL_HOOK__: {
        supportsFiber: true,
        inject: () => 1,
        onCommitFiberUnmount: () => {},
        onPostCommitFiberRoot: () => {},
        onCommitFiberRoot: (_: number, root: { current: Fiber }) => watcher.onCommit?.(root),
      },
    });
  });
  await page.reload();
  await page.locator('tr[aria-current]').wait();
};

/** Components drawn inside the chain over texts that changed there. */
const compareDrawn = async (seconds: number): Promise<number> => {
  const PERFORMED_WORK = 1;
  const table = document.querySelector('[data-cell]')!.closest('table');
  let drawn = 0;
  let changed = 0;
  const visit = (parent: Fiber, isInside: boolean) => {
    // What React has not looked at is the very same as before.
    if (parent.child === parent.alternate?.child) return;
    for (let fiber = parent.child; fiber; fiber = fiber.sibling) {
      const isIn = isInside || fiber.stateNode === table;
      if (isIn && fiber.flags & PERFORMED_WORK) drawn++;
      visit(fiber, isIn);
    }
  };
  const { watcher } = globalThis as unknown as { watcher: CommitWatcher };
  watcher.onCommit = ({ current }) => visit(current, false);
  const texts = new MutationObserver((records) => {
    changed += records.filter(({ type }) => type === 'characterData').length;
  });
  texts.observe(table!, { characterData: true, subtree: true });
  await new Promise((settle) => setTimeout(settle, seconds * 1000));
  watcher.onCommit = undefined;
  texts.disconnect();
  return drawn / changed;
};

const wallClock = () => performance.timeOrigin + performance.now();

/** Orders from the keyboard and bare requests in turns, so that nothing else on the machine decides. */
const measureOrders = async ({ mainPage: page, sandbox }: Desktop, primary: TradingAccount) => {
  const other = sandbox.exchange.open('xts');
  const bare = await orderBytes(sandbox, other);
  const arrivalAt = (client: TradingAccount) =>
    new Promise<number>((settle) => client.once('order', () => settle(wallClock())));

  await page.evaluate(() => {
    const noteTime = ({ key }: KeyboardEvent) => {
      if (key === 'Enter')
        Object.assign(globalThis, { pressedAt: performance.timeOrigin + performance.now() });
    };
    window.addEventListener('keydown', noteTime, true);
  });
  await page.locator('[data-cell="24500CE"] .price').click();
  const delays = { ours: [] as number[], bare: [] as number[] };
  for (let order = 0; order < ORDERS; order++) {
    await page.waitForSelector('.MuiPopover-paper', { hidden: true });
    await page.keyboard.press('F1');
    await page.waitForFunction(() => document.activeElement?.matches('.MuiPopover-paper input'));
    const arrival = arrivalAt(primary);
    await page.keyboard.press('Enter');
    const arrivedAt = await arrival;
    delays.ours.push(
      arrivedAt - (await page.evaluate(() => (globalThis as { pressedAt?: number }).pressedAt!)),
    );

    const start = wallClock();
    const bareArrival = arrivalAt(other);
    const reply = await request(bare.url, { method: 'POST', headers: bare.headers, body: bare.body });
    await reply.body.dump();
    delays.bare.push((await bareArrival) - start);
  }
  return median(delays.ours) - median(delays.bare);
};

/** The request with which the gateway places one lot for a client. */
const orderBytes = async (sandbox: Desktop['sandbox'], client: TradingAccount): Promise<HttpRequest> => {
  let sent: HttpRequest | undefined;
  applyDeploymentSettings(sandbox.settings);
  const http = {
    ...nodeHttpClient,
    send: (bytes: HttpRequest) => {
      sent = bytes;
      return nodeHttpClient.send(bytes);
    },
  };
  connectGateway({ http, log: () => {}, reportSubscriptionLimit: () => {} });
  const contract = sandbox.market.contracts.find(({ symbol }) => symbol.startsWith('NIFTY'))!;
  await fetchXtsOrder(orderRequest(contract, 'xts'), sandbox.brokerAccount(client));
  return sent!;
};
