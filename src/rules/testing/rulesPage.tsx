import { render } from '@testing-library/react';
import type { ReactNode } from 'react';
import type { Sandbox, TradingAccount } from '../../../sandbox';
import { InstrumentTokenStoreProvider, useTickRoutine } from '../../marketdata/page';
import {
  applyDeploymentSettings,
  type BrokerAccount,
  brokerAccountsKey,
  InstrumentIDs,
  type UserSettings,
  userSettingsKey,
} from '../../model';
import { createQueryCache } from '../../model/page';
import { allAreLive } from '../../orderupdates/testing/liveAccounts';
import { StreamProviders } from '../../orderupdates/testing/StreamProviders';
import { connectPageGateway } from '../../shell/gateway/page';
import { TickRules } from '../ticks/TickRules';

interface RulesPageOptions {
  settings?: UserSettings;
  children?: ReactNode;
  /** The clients that copy the trader's, with the ids from 2 on. */
  family?: TradingAccount[];
  /** Fields that every account gets. */
  fields?: Partial<BrokerAccount>;
}

const Feed = ({ feed }: { feed: { take?: ReturnType<typeof useTickRoutine> } }) => {
  feed.take = useTickRoutine();
  return null;
};

/** The main page of a trader with one XTS account: its order stream, the rules on each tick, and what the test adds. */
export const openRulesPage = async (
  sandbox: Sandbox,
  client: TradingAccount,
  { settings = {}, children, family = [], fields }: RulesPageOptions = {},
) => {
  applyDeploymentSettings(sandbox.settings);
  connectPageGateway();
  const cache = createQueryCache();
  cache.setQueryData(userSettingsKey, settings);
  const accounts = [client, ...family].map((each, place) => ({
    ...sandbox.brokerAccount(each, place + 1),
    ...fields,
    ...(place === 0 && { role: 'primary' }),
  }));
  cache.setQueryData(brokerAccountsKey, { data: accounts });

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
  await allAreLive(sandbox, [client, ...family], { cache });
  const contracts = sandbox.market.contracts.filter(({ symbol }) => symbol.startsWith('NIFTY 18AUG2026'));
  return {
    cache,
    contracts,
    /** Hands the present prices of the market to the page, as one frame of its feed does. */
    tick: () =>
      feed.take?.([
        [InstrumentIDs.NIFTY!, sandbox.market.spots.get('NIFTY')!.value],
        ...contracts.map((contract) => [Number(contract.ids.xts), sandbox.market.price(contract)] as const),
      ]),
    text: () => page.baseElement.textContent ?? '',
    /** Ends the page, and empties its cache, so that what is still going on there finds nothing any more. */
    close: () => {
      page.unmount();
      cache.clear();
    },
  };
};
