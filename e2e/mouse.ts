import type { JSHandle, Page, Point } from 'puppeteer-core';
import { until } from './harness';

interface Aim extends Point {
  /** Gives the mouse back to the page, and answers whether the click has reached the control. */
  end(): boolean;
}

/**
 * Runs in the page; answers nothing while the control is disabled or covered. The page may still change before the
 * mouse is there, so what then misses the control reaches nothing else.
 */
const aimAt = (control: Element): Aim | undefined => {
  const { left, top, width, height } = control.getBoundingClientRect();
  const [x, y] = [left + width / 2, top + height / 2];
  if (control.closest(':disabled')) return;
  if (!control.contains(document.elementFromPoint(x, y)))
    return void control.scrollIntoView({ block: 'center' });

  // A pick-list opens under the pressed button, and would take a slow release for a choice.
  const deciding = control.closest('div[role=combobox]') ? 'mousedown' : 'click';
  const aiming = new AbortController();
  let isHit = false;
  const guard = (event: Event) => {
    if (control.contains(event.target as Node)) {
      isHit ||= event.type === deciding;
      if (event.type === 'click') aiming.abort();
    } else if (event.isTrusted) {
      // Without its pointer event there would be no mouse event that could keep the focus where it is.
      if (!event.type.startsWith('pointer')) event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'])
    addEventListener(type, guard, { capture: true, signal: aiming.signal });
  const end = () => {
    aiming.abort();
    return isHit;
  };
  return { x, y, end };
};

const tryClick = async (page: Page, selector: string, count: number): Promise<boolean> => {
  const control = await page.$(selector);
  if (!control) throw new Error(`The page has no ${selector}`);
  const aim: JSHandle<Aim | undefined> = await control.evaluateHandle(aimAt);
  const point = await aim.evaluate((found) => found && { x: found.x, y: found.y });
  if (!point) {
    // A tooltip or a notice stays for as long as the mouse rests on it.
    await page.mouse.move(0, 0);
    throw new Error(`${selector} is disabled or covered`);
  }
  await page.mouse.click(point.x, point.y, { count });
  // A page that has gone meanwhile was sent away by the click.
  return aim.evaluate((found) => found!.end()).catch(() => true);
};

/** A click of the real mouse that reaches the control, once, however long that loads, moves or lies covered. */
export const click = async (page: Page, selector: string, { count = 1 } = {}): Promise<void> =>
  void (await until(() => tryClick(page, selector, count)));

/** Opens a pick-list, takes one of its options, and waits until the list has faded. */
export const choose = async (page: Page, field: string, option: string): Promise<void> => {
  await click(page, field);
  await click(page, option);
  await page.waitForSelector('.MuiMenu-root', { hidden: true });
};

/** Clicks into a field, or on its label, and types over what it holds. */
export const typeOver = async (page: Page, selector: string, text: string): Promise<void> => {
  await click(page, selector);
  await page.evaluate(() => (document.activeElement as HTMLInputElement).select());
  await page.keyboard.type(text);
};
