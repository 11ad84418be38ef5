import type { Page } from 'puppeteer-core';
import type { TradingAccount } from '../sandbox';
import { pause } from '../src/model';
import type { Dice } from '../src/rules/testing/common/dice';
import { press } from './dayHands';
import { loadsAfter } from './eyes';
import { type Desktop, until } from './harness';
import { signIn } from './signIn';

export interface Scene extends Desktop {
  /** The account whose broker is at fault. */
  hit: TradingAccount;
  /** How long a fault lasts, and a window stays hidden. */
  lasts: number;
}
type Deeds = Record<string, (scene: Scene) => Promise<unknown>>;

/** What goes wrong outside the program for some seconds. */
export const faults: Deeds = {
  'a broker refuses orders': async ({ hit, lasts }) => {
    hit.rejects = () => 'Margin exceeds the available funds';
    await pause(lasts);
    hit.rejects = undefined;
  },
  'a broker answers late': async ({ sandbox, hit, lasts }) => {
    const end = sandbox.faults.set(hit.broker.toLowerCase(), { kind: 'slow', on: 'POST', delay: 3000 });
    await pause(lasts);
    end();
  },
  'orders rest': async ({ hit, lasts }) => {
    hit.depth = 0;
    await pause(lasts);
    hit.depth = Number.POSITIVE_INFINITY;
    hit.matchAll();
  },
  'a line is lost': async ({ sandbox, hit }) => sandbox.orderStreams.drop(hit),
  'nobody can be reached': ({ sandbox, lasts }) => sandbox.server.restart(lasts / 2),
};

/** What goes wrong on paper, where the account service takes the place of every broker. */
export const paperFaults: Deeds = {
  'the service refuses orders': async ({ sandbox, lasts }) => {
    const end = sandbox.faults.set('pavona', { kind: 'refuse', on: 'orders/create' });
    await pause(lasts);
    end();
  },
  'the service answers late': async ({ sandbox, lasts }) => {
    const end = sandbox.faults.set('pavona', { kind: 'slow', on: 'orders/create', delay: 3000 });
    await pause(lasts);
    end();
  },
  'nobody can be reached': faults['nobody can be reached']!,
};

const reloadAt =
  (route: string) =>
  ({ mainPage }: Scene) =>
    loadsAfter(mainPage, () =>
      mainPage.evaluate((hash) => {
        history.replaceState(null, '', hash);
        location.reload();
      }, route),
    );

/** Answers the question that comes only where something would end. Where none comes, the page may have gone by now. */
const confirm = async (page: Page, label: string) => {
  await pause(500);
  const button = `::-p-xpath(//*[@role="dialog"]//button[.="${label}" and not(@role="tab")])`;
  await page.$eval(button, (control) => (control as HTMLElement).click()).catch(() => {});
};

/** The account service has to take part in these turns, and without it the trader would only press again. */
const canBeReached = ({ sandbox }: Scene) => until(() => fetch(sandbox.url));

const switchMode = async (scene: Scene) => {
  const { mainPage } = scene;
  await canBeReached(scene);
  await loadsAfter(mainPage, async () => {
    await press(mainPage, 'header ::-p-xpath(.//label[.="Paper Trade"]) [role="switch"]');
    await confirm(mainPage, 'Switch');
  });
};

/** The turns that end the levels, too. */
export const endings: Deeds = {
  'sign out and in': async (scene) => {
    const { mainPage } = scene;
    await canBeReached(scene);
    await press(mainPage, 'header [aria-label="Settings"]');
    await loadsAfter(mainPage, async () => {
      await press(mainPage, '::-p-xpath(//button[.="Logout"])');
      await confirm(mainPage, 'Logout');
    });
    await signIn(scene, 1);
  },
  'to paper and back': async (scene) => {
    await switchMode(scene);
    await scene.mainPage.waitForSelector('tr[aria-current]');
    await switchMode(scene);
  },
};

export const reload = ({ mainPage }: Pick<Desktop, 'mainPage'>) =>
  loadsAfter(mainPage, () => mainPage.evaluate(() => location.reload()));

/** What ends the page or hides it. */
export const turns: Deeds = {
  'a reload of the dashboard': reloadAt('#/dashboard'),
  'a reload at the login': reloadAt('#/login'),
  'a reload at the root': reloadAt('#/'),
  'a crash': async ({ mainPage }) => {
    const hasCrashed = new Promise((settle) => mainPage.once('error', settle));
    const session = await mainPage.createCDPSession();
    session.send('Page.crash').catch(() => {});
    await hasCrashed;
    // Not "Sign in again", where the page tells that the account service cannot be reached.
    await press(mainPage, 'html > dialog button');
  },
  'a hidden window': async ({ mainPage, lasts }) => {
    const session = await mainPage.createCDPSession();
    const { windowId } = await session.send('Browser.getWindowForTarget');
    const show = (windowState: 'minimized' | 'normal') =>
      session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
    await show('minimized');
    await pause(lasts);
    await show('normal');
  },
  ...endings,
};

/** Lets the page's parts arrive in any order. Puppeteer's own interception would lose the workers. */
export const loadInAnyOrder = async (page: Page, { chance }: Dice): Promise<void> => {
  const session = await page.createCDPSession();
  session.on('Fetch.requestPaused', ({ requestId }) => {
    const goOn = () => session.send('Fetch.continueRequest', { requestId }).catch(() => {});
    setTimeout(goOn, chance(0.3) ? 1500 : 0);
  });
  await session.send('Fetch.enable', { patterns: [{ resourceType: 'Script' }] });
};
