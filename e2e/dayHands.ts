import type { Page } from 'puppeteer-core';
import { type Desktop, until } from './harness';

/** Presses a control without the mouse, which a notice or a neighbour may catch. */
export const press = (page: Page, selector: string): Promise<boolean> =>
  until(() =>
    page.$eval(selector, (control) => {
      if (control.matches(':disabled')) return false;
      (control as HTMLElement).click();
      return true;
    }),
  );

/** Types over what the field holds, and presses Enter. */
export const enter = async (page: Page, selector: string, text: string): Promise<void> => {
  await until(() =>
    page.$eval(selector, (input) => {
      (input as HTMLInputElement).focus();
      if (document.activeElement !== input) return false;
      (input as HTMLInputElement).select();
      document.execCommand('delete');
      return true;
    }),
  );
  await page.keyboard.sendCharacter(text);
  await page.keyboard.press('Enter');
};

/** "CE 24500 -130" for each open position on the screen, sorted. They appear there after the broker has the orders. */
export const shownPositions = (page: Page): Promise<string[]> =>
  page.$$eval('section .ag-row:has([col-id=netQuantity])', (rows) =>
    rows
      .map((row) =>
        ['derivativeType', 'strikePrice', 'netQuantity']
          .map((column) => row.querySelector(`[col-id=${column}]`)?.textContent)
          .join(' '),
      )
      .sort(),
  );

/** What `shownPositions` comes to after orders such as "SELL 130 CE 24500". */
export const positionsAfter = (orders: string[]): string[] => {
  const held = new Map<string, number>();
  for (const [side, quantity, ...words] of orders.map((order) => order.split(' '))) {
    const option = words.join(' ');
    held.set(option, (held.get(option) ?? 0) + (side === 'BUY' ? 1 : -1) * Number(quantity));
  }
  return [...held].flatMap(([option, quantity]) => (quantity ? `${option} ${quantity}` : [])).sort();
};

/** The page's log has a notice at once and keeps it. On the screen a notice waits its turn, and goes. */
export const noticesOf = (page: Page): Promise<string[]> =>
  page.evaluate(
    () =>
      new Promise<string[]>((resolve) => {
        const opening = indexedDB.open('mtm-db');
        opening.onsuccess = () => {
          const name = 'error-notifications';
          const reading = opening.result.transaction(name).objectStore(name).getAll();
          reading.onsuccess = () => resolve(reading.result.map(({ message }) => message));
          opening.result.close();
        };
      }),
  );

/** The button that opens each side window. */
export const sideWindows = {
  brokerPositions: 'Open Position for all brokers',
  mtmChartWindow: 'MTM History Graph',
  spotWindow: 'Straddle & Spot Chart',
  secondWindow: 'Payoff Graph',
} as const;

export type SideWindow = keyof typeof sideWindows;

export const openSideWindow = async (desktop: Desktop, name: SideWindow): Promise<Page> => {
  await press(desktop.mainPage, `button[aria-label="${sideWindows[name]}"]`);
  return desktop.window(name);
};

/**
 * Moves the market a little all the time: where no price comes, the page opens its lines anew, and misses what a broker
 * rejects meanwhile. Returns what ends that.
 */
export const tremble = ({ market }: Desktop['sandbox']): (() => void) => {
  let tremor = 0.05;
  const beat = setInterval(() => {
    tremor = -tremor;
    market.step({ NIFTY: 24_500 + tremor });
  }, 1000);
  return () => clearInterval(beat);
};
