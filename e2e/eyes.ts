import type { Browser, Page } from 'puppeteer-core';
import { until } from './harness';

declare global {
  var shownNotices: string[];
}

/** Runs in the page. */
const noteNotices = () => {
  globalThis.shownNotices = [];
  const noted = new WeakSet<Element>();
  const notices = document.getElementsByClassName('notistack-MuiContent');
  new MutationObserver(() => {
    for (const notice of notices) {
      if (!noted.has(notice)) shownNotices.push(notice.firstChild!.textContent!);
      noted.add(notice);
    }
  }).observe(document, { childList: true, subtree: true });
};

/**
 * A notice is gone after two seconds, so the page notes each from now on. Gives the function that waits for a notice
 * with some words and answers its text; it finds each notice once.
 */
export const watchNotices = async (page: Page) => {
  await page.evaluateOnNewDocument(noteNotices);
  await page.evaluate(noteNotices);
  return (words: string): Promise<string> =>
    until(() =>
      page.evaluate((wanted) => {
        const place = shownNotices.findIndex((text) => text.includes(wanted));
        if (place < 0) throw new Error(`No notice says "${wanted}", only: ${shownNotices.join(' | ')}`);
        return shownNotices.splice(place, 1)[0]!;
      }, words),
    );
};

/** Waits until another document has loaded. `waitForNavigation` would already end with a change of the route. */
export const loadsAfter = async (page: Page, act: () => Promise<unknown>): Promise<void> => {
  const before = await page.evaluate(() => performance.timeOrigin);
  await act();
  await until(() =>
    page.evaluate((start) => performance.timeOrigin !== start && document.readyState === 'complete', before),
  );
};

/** Waits until no loading overlay covers a window, neither the program's nor the page's own. */
export const isUncovered = (page: Page): Promise<boolean> =>
  until(() =>
    page.evaluate(
      () =>
        document.readyState === 'complete' &&
        !document.querySelector('body > [style*="2147483647"], .loading-overlay'),
    ),
  );

/** Waits for a few frames: a change is drawn in the next one, and what is fitted to it in the one after. */
export const isRedrawn = (page: Page): Promise<void> =>
  page.evaluate(async () => {
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
  });

export const isLoginPage = (address: string) =>
  /connect\/login|authorization\/dialog|authorize\/oauth/.test(address);

/** A window in which a broker's form stands, other than those at the known addresses. */
export const loginWindow = (browser: Browser, known: string[] = []) =>
  until(async () => {
    const target = browser.targets().find((each) => isLoginPage(each.url()) && !known.includes(each.url()));
    const window = await target?.page();
    return (await window?.$('input[name="otp"]')) && window;
  });
