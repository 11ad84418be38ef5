import { expect } from 'vitest';
import type { Sandbox, TradingAccount } from '../../../../sandbox';
import { loadAccount } from '../../../app/frame/startupLoad';
import { atmValuesKey } from '../../../marketdata';
import { brokerAccountsKey, positionsStoryKey, type UserSettings, userSettingsKey } from '../../../model';
import { createQueryCache, getInstrumentData } from '../../../model/page';
import { userPreloadData } from '../../../shell/account/page';
import { signInFamily } from '../familyPage';
import { bookOf, paperBookOf } from './books';
import { diary } from './diary';
import { type DayPage, openPage } from './page';
import { pass } from './pageLife';
import type { Day } from './plan';

const noteOrders = (client: TradingAccount) =>
  client.on('order', ({ side, quantity, contract }, change) => {
    const net = change === 'filled' ? ` = ${client.holdings()[contract.symbol] ?? 0}` : '';
    diary.note(`${client.clientCode} ${change} ${side} ${quantity} ${contract.symbol}${net}`);
  });

/** The accounts of the day with the page that trades on them. */
export const openDesk = async (sandbox: Sandbox, { accounts, settings }: Day) => {
  const { accountService, exchange, orderStreams } = sandbox;
  const clients = accounts.map(({ brokerName }, place) =>
    exchange.open(brokerName!, { clientCode: place ? `FAMILY${place}` : 'PRIMARY' }),
  );
  clients.forEach(noteOrders);
  const user = await signInFamily(sandbox, clients, (place) => accounts[place]!);
  accountService.store.save({ id: user.id, settings });
  // From its start the page knows whether it trades on paper.
  await userPreloadData();
  // Loaded while the clock stands, so that the page's timers meet the day in the same way each time.
  await getInstrumentData();
  const cache = createQueryCache();
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(brokerAccountsKey, { data: structuredClone(user.accounts) });
  let page = openPage(cache);

  const hasStory = ({ cache }: DayPage, id: number) =>
    cache.getQueryData(positionsStoryKey(id)) !== undefined;
  const isHeard = (client: TradingAccount, place: number) =>
    orderStreams.isHeard(client) && hasStory(page, place + 1);
  const isLive = () =>
    hasStory(page, page.hands.store.primaryBroker.id) &&
    (Boolean(settings.isPaperMode) || clients.every(isHeard)) &&
    Boolean(page.cache.getQueryData(atmValuesKey)?.NIFTY?.atmValue) &&
    page.hands.store.strikePriceMapper.size > 0;
  const awaitPage = async () => {
    await pass(4000);
    await pass(60_000, isLive);
    expect(isLive(), 'the page has its prices and its accounts').toBe(true);
  };
  return {
    clients,
    books: settings.isPaperMode
      ? [paperBookOf(user)]
      : clients.map((client, place) => bookOf(client, accounts[place]!)),
    page: () => page,
    awaitPage,
    saveSettings: (changes: UserSettings) => {
      const changed = { ...user.settings, ...changes };
      accountService.store.save({ id: user.id, settings: changed });
      page.cache.setQueryData(userSettingsKey, changed);
    },
    reload: async () => {
      page.end();
      await pass(500);
      const next = createQueryCache();
      let outcome = '';
      // While the account service is away, the page offers nothing but to try again.
      const load = async () => {
        const answer = await loadAccount(next);
        if (answer === 'unreachable') setTimeout(load, 1000);
        else outcome = answer;
      };
      void load();
      await pass(60_000, () => outcome !== '');
      page = openPage(next);
      await awaitPage();
      return outcome;
    },
  };
};
export type DayDesk = Awaited<ReturnType<typeof openDesk>>;
