import { openDesktop, until } from '../../e2e/harness';
import { signIn } from '../../e2e/signIn';
import { demoUsers } from '../../sandbox';
import type { UserSettings } from '../../src/model';

const POSITIONS = 60;

/** The program, showing the option chain with sixty positions below it. */
export const openSixtyPositions = async (settings: UserSettings = {}) => {
  const desktop = await openDesktop();
  const { mainPage: page, sandbox } = desktop;
  const { store } = sandbox.accountService;
  const user = store.byEmail(demoUsers[1]!.email)!;
  store.save({ id: user.id, settings: { ...user.settings, ...settings } });
  const client = sandbox.exchange.account('XTS1');
  const near = sandbox.market.contracts.filter(
    ({ underlying, strike }) => underlying.name === 'NIFTY' && Math.abs(strike - 24_500) <= 500,
  );
  for (const [place, contract] of near.slice(0, POSITIONS).entries()) {
    const side = place % 4 ? 'SELL' : 'BUY';
    client.place({ contract, side, quantity: 130, limitPrice: 0, triggerPrice: 0, tag: '' });
  }
  await page.setViewport({ width: 1920, height: 1080 });
  await signIn(desktop, 1);
  await until(async () => (await page.$$('.ag-row')).length === POSITIONS, 30_000);
  return { desktop, client };
};
