import { demoUsers } from '../sandbox';
import type { Desktop } from './harness';

/** Signs one of the sandbox's users in and waits for the option chain. */
export const signIn = async ({ mainPage }: Pick<Desktop, 'mainPage'>, place: number): Promise<void> => {
  const { email, password } = demoUsers[place]!;
  await mainPage.locator('::-p-aria(Email*)').fill(email);
  await mainPage.locator('::-p-aria(Password*)').fill(password);
  await mainPage.locator('::-p-aria(Login now)').click();
  await mainPage.locator('tr[aria-current]').wait();
};
