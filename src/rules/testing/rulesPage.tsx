import { render } from '@testing-library/react';
import type { ReactNode } from 'react';
import { vi } from 'vitest';
import type { Sandbox, TradingAccount } from '../../../sandbox';
import { InstrumentTokenStoreProvider, useTickRoutine } from '../../marketdata/page';
import {
  applyDeploymentSettings,
  brokerAccountsKey,
  positionsStoryKey,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { createQueryCache } from '../../model/page';
import { StreamProviders } from '../../orderupdates/testing/StreamProviders';
import { connectPageGateway } from '../../shell/gateway/page';
import { TickRules } from '../ticks/TickRules';

interface RulesPageOptions {
  settings?: UserSettings;
  children?: ReactNode;
}

const Feed = ({ feed }: { feed: { take?: ReturnType<typeof useTickRoutine> } }) => {
  feed.take = useTickRoutine();
  return null;
};

/**
 * The main page of a trader with one XTS account and what it holds: its order stream, the rules on each tick, and what
 * is asked for.
 */
export const openRulesPage = async (
  sandbox: Sandbox,
  client: TradingAccount,
  { settings = {}, children }: RulesPageOptions = {},
) => {
  applyDeploymentSettings(sandbox.settings);
  connectPageGateway();
  const cache = createQueryCache();
  cache.setQueryData(userSettingsKey, settings);
  cache.setQueryData(brokerAccountsKey, { data: [{ ...sandbox.brokerAccount(client), role: 'primary' }] });

  const feed: Parameters<typeof Feed>[0]['feed'] = {};
  const page = render(
    <StreamProviders cache={cache}>
      <InstrumentTokenStoreProvider>
        <Feed feed={feed} />
        <TickRules />
        {children}
      </InstrumentTokenStoreProvider>
    </StreamProviders>,
  );
  await vi.waitUntil(() => cache.getQueryData(positionsStoryKey(1))?.data.length);
  const contracts = sandbox.market.contracts.filter(({ symbol }) => symbol.startsWith('NIFTY 18AUG2026'));
  return {
    cache,
    contracts,
    /** Hands the present prices of the market to the page, as one frame of its feed does. */
    tick: () =>
      feed.take?.(contracts.map((contract) => [Number(contract.ids.xts), sandbox.market.price(contract)])),
    text: () => page.baseElement.textContent ?? '',
    close: page.unmount,
  };
};
