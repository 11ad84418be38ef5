import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { Desktop } from '../../e2e/harness';
import type { TradingAccount } from '../../sandbox';
import { median } from './figure';
import { movePrices } from './livePrices';

const TURNS = 7;
const BATCHES = 20;

type Texts = Map<Node, string | null>;
declare let notedTexts: Texts[];

/** Runs in the page: notes the texts of this many batches of prices. A batch ends where a node is written anew. */
const noteTexts = (batches: number) =>
  new Promise<void>((end) => {
    const noted: Texts[] = [];
    let frame: Texts | undefined;
    const endFrame = () => {
      const texts = [...frame!];
      frame = undefined;
      const batch = noted.at(-1);
      if (!batch || texts.some(([node]) => batch.has(node))) noted.push(new Map(texts));
      else for (const [node, text] of texts) batch.set(node, text);
      if (noted.length <= batches) return;
      observer.disconnect();
      Object.assign(globalThis, { notedTexts: noted.slice(0, batches) });
      end();
    };
    const observer = new MutationObserver((changes) => {
      if (!frame) {
        frame = new Map();
        requestAnimationFrame(endFrame);
      }
      for (const { target } of changes) frame.set(target, target.nodeValue);
    });
    observer.observe(document, { subtree: true, characterData: true });
  });

/** Runs in the page: brings the same texts once more, into the same nodes and at the pace of the prices. */
const writeTexts = async () => {
  for (const texts of notedTexts) {
    await new Promise((next) => setTimeout(next, 100));
    for (const [node, text] of texts) node.nodeValue = text;
    await new Promise(requestAnimationFrame);
  }
};

/** The CPU time that the page's thread takes in all, in seconds. */
const openThreadClock = async (page: Page): Promise<() => Promise<number>> => {
  const session = await page.createCDPSession();
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value;
  };
};

/** How long the thread works for a batch of prices, divided by how long it works when only their texts are written. */
export const threadTimeRatio = async (desktop: Desktop, client: TradingAccount): Promise<number> => {
  const { mainPage: page, sandbox } = desktop;
  const threadTime = await openThreadClock(page);
  const ratios: number[] = [];
  for (let turn = 0; turn < TURNS; turn++) {
    const stopPrices = movePrices(desktop, client);
    await wait(500);
    const start = await threadTime();
    await page.evaluate(noteTexts, BATCHES);
    const ours = (await threadTime()) - start;
    stopPrices();
    sandbox.clock.stand();
    await wait(500);
    const restart = await threadTime();
    await page.evaluate(writeTexts);
    const bare = (await threadTime()) - restart;
    sandbox.clock.run();
    ratios.push(ours / bare);
  }
  return median(ratios);
};
