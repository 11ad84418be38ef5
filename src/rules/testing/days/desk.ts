import type { QueryClient } from '@tanstack/react-query';
import { expect, vi } from 'vitest';
import type { Sandbox, TradingAccount } from '../../../../sandbox';
import { atmValuesKey } from '../../../marketdata';
import { positionsStoryKey, type UserSettings, userSettingsKey } from '../../../model';
import { diary } from '../common/diary';
import { diceFor } from '../common/dice';
import { OPENING_MS, pass } from '../common/pageLife';
import { fillImmediateOrders } from '../common/weather';
import { signInFamily } from '../familyPage';
import { ADDRESSES, type Address } from '../lives/addresses';
import { keepLives } from '../lives/lives';
import { bookOf, carryIn, paperBookOf } from './books';
import type { Day } from './plan';
import type { DayPage } from './program';

const noteOrders = (client: TradingAccount) =>
  client.on('order', ({ side, quantity, contract }, change) => {
    const net = change === 'filled' ? ` = ${client.holdings()[contract.symbol] ?? 0}` : '';
    diary.note(`${client.clientCode} ${change} ${side} ${quantity} ${contract.symbol}${net}`);
  });

const noteFlows = (cache: QueryClient) =>
  cache.getMutationCache().subscribe((event) => {
    if (event.type !== 'updated' || event.action.type !== 'pending' || event.action.context) return;
    const { logContext } = (event.action.variables ?? {}) as { logContext?: { message?: string } };
    if (logContext) diary.note(`flow ${logContext.message ?? event.mutation.options.mutationKey}`);
  });

/** The accounts of the day with the program that trades on them. */
export const openDesk = async (sandbox: Sandbox, day: Day) => {
  const { seed, accounts, settings } = day;
  const { accountService, exchange, orderStreams } = sandbox;
  const clients = accounts.map(({ brokerName }, place) =>
    exchange.open(brokerName!, { clientCode: place ? `FAMILY${place}` : 'PRIMARY' }),
  );
  const hidden = clients.map((client, place) => carryIn(client, accounts[place]!, day));
  clients.forEach(noteOrders);
  clients.forEach(fillImmediateOrders);
  const user = await signInFamily(sandbox, clients, (place) => accounts[place]!);
  accountService.store.save({ id: user.id, settings });
  const { pick } = diceFor('starts', seed);
  let page = {} as DayPage;
  const load = async () => {
    const program = await import('./program');
    const open = (address: Address) => {
      page = program.open(address);
      return page;
    };
    return { ...program, open };
  };
  const lives = keepLives(load, pick(['Dashboard', 'FamilyActions']), pick(ADDRESSES));
  const place = location;
  vi.stubGlobal('location', { ...place, reload: lives.reload, toString: () => place.href });

  const isLive = () => {
    const { cache, store } = page.hands;
    const hasStory = (id: number) => cache.getQueryData(positionsStoryKey(id)) !== undefined;
    const isHeard = (client: TradingAccount, place: number) =>
      orderStreams.isHeard(client) && hasStory(place + 1);
    return (
      store !== undefined &&
      hasStory(store.primaryBroker.id) &&
      (Boolean(settings.isPaperMode) || clients.every(isHeard)) &&
      Boolean(cache.getQueryData(atmValuesKey)?.NIFTY?.atmValue) &&
      store.strikePriceMapper.size > 0
    );
  };
  const awaitPage = async () => {
    await pass(4000);
    await pass(OPENING_MS, isLive);
    expect(isLive(), 'the page has its prices and its accounts').toBe(true);
    noteFlows(page.hands.cache);
  };
  await lives.open();
  const interval = Number(settings.nifty_interval ?? 50);
  return {
    interval,
    clients,
    books: settings.isPaperMode
      ? [paperBookOf(accountService, user)]
      : clients.map((client, place) => bookOf(client, accounts[place]!, interval, hidden[place])),
    page: () => page,
    /** Runs what the trader does as a part of the page. */
    within: lives.within,
    /** Undefined until the dashboard is there. */
    cache: (): QueryClient | undefined => page.hands.cache,
    awaitPage,
    saveSettings: (changes: UserSettings) => {
      const changed = { ...user.settings, ...changes };
      accountService.store.save({ id: user.id, settings: changed });
      page.hands.cache.setQueryData(userSettingsKey, changed);
    },
    reload: async () => {
      lives.end();
      await pass(500);
      await lives.open();
      await awaitPage();
    },
    close: () => {
      lives.close();
      vi.stubGlobal('location', place);
    },
  };
};
export type DayDesk = Awaited<ReturnType<typeof openDesk>>;
