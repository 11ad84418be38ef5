import type { Page } from 'puppeteer-core';
import { type Desktop, until } from './harness';

/** Without the mouse, which a notice or a neighbour may catch. */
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
  const field = await page.waitForSelector(selector);
  await field!.evaluate((input) => {
    (input as HTMLInputElement).focus();
    (input as HTMLInputElement).select();
    document.execCommand('delete');
  });
  await page.keyboard.sendCharacter(text);
  await page.keyboard.press('Enter');
};

/** The button that opens each. */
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
