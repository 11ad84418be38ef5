import type { Page } from 'puppeteer-core';
import { demoUsers } from '../sandbox';
import { diary } from '../src/rules/testing/common/diary';
import { paperHoldings } from '../src/rules/testing/scenes/paperHoldings';
import { faults, paperFaults, reload } from './breakHands';
import type { Drawn } from './breakPlan';
import { type Desktop, until } from './harness';

const hasEndedSession = (page: Page): Promise<boolean> =>
  page.$$eval('.notistack-MuiContent', (notices) =>
    notices.some(({ textContent }) => textContent.includes('the broker has ended the session')),
  );

/** The accounts that take part, and what is held there. On paper that is the primary alone, at the account service. */
export const openFamily = (
  { sandbox, mainPage }: Desktop,
  { family, hit, share, isProtected, isPaper }: Drawn,
) => {
  const { exchange, accountService, orderStreams } = sandbox;
  const user = () => accountService.store.byEmail(demoUsers[1]!.email)!;
  const all = [0, ...family].map((place) => user().accounts[place]!);
  const code = share === 1 ? '1 E' : '1/2 E';
  const settings = {
    ...{ retryOrder: 0, isPaperMode: +isPaper, sl_quantity: code, target_quantity: code },
    ...(isProtected && { open_order_type: 'Market Protection', limit_price: 1 }),
  } as const;
  accountService.store.save({
    id: user().id,
    accounts: all,
    settings: { ...user().settings, ...settings },
  });
  const clients = all.map(({ client_code }) => exchange.account(client_code!));
  for (const client of clients)
    client.on('order', ({ side, quantity, contract }, change) =>
      diary.note(`${client.clientCode} ${change} ${side} ${quantity} ${contract.symbol}`),
    );
  return {
    accounts: isPaper ? [{ ...all[0]!, tag: 'PaperTrade' }] : all,
    held: () => (isPaper ? [paperHoldings(user())] : clients.map((client) => client.holdings())),
    hasTraded: (orders: number) =>
      isPaper ? user().paperOrders.length > orders : clients.some((client) => client.orders.length > orders),
    hit: clients[hit]!,
    faults: isPaper ? paperFaults : faults,
    /** Where a login has overtaken a later one, the trader does what the notice asks of him. */
    isTrading: async () => {
      await mainPage.waitForSelector('tr[aria-current]');
      if (isPaper) return;
      const areHeard = () => clients.every(orderStreams.isHeard);
      await until(async () => areHeard() || (await hasEndedSession(mainPage)));
      if (!areHeard()) {
        diary.note('he refreshes, as he is asked to');
        await reload({ mainPage });
      }
      await until(areHeard);
    },
  };
};
export type Family = ReturnType<typeof openFamily>;
