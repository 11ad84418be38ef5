import { demoUsers } from '../sandbox';
import type { Desktop } from './harness';
import { click } from './mouse';

/**
 * Signs one of the sandbox's users in and waits for the option chain. Not by accessible names: after one search for
 * them the engine keeps their tree until the next reload, which slows every frame and grows with every price.
 */
export const signIn = async ({ mainPage }: Pick<Desktop, 'mainPage'>, place: number): Promise<void> => {
  const { email, password } = demoUsers[place]!;
  await mainPage.locator('[placeholder="you@example.com"]').fill(email);
  await mainPage.locator('[autocomplete=current-password]').fill(password);
  await click(mainPage, '::-p-xpath(//button[.="Login now"])');
  await mainPage.locator('tr[aria-current]').wait();
};
