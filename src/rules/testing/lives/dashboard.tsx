import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useInstrumentLists } from '../../../dashboard/useInstrumentLists';
import { BrokerMarketSubscription } from '../../../marketdata/page';
import { useInstrumentStoreContext } from '../../../model/page';
import { MultiBrokerSubscriptions } from '../../../orderupdates/page';
import { useAtmPremiumNow } from '../../engines/atmLimits/atmPremium';
import { RulesRunner, TickRules, useSafeExit, useSaveMtmLimits } from '../../page';
import { useSaveAccount } from '../../reconcile/saveAccount';

/** What the trader sees and does in this page. */
export const hands = {} as {
  cache: QueryClient;
  accountId: number;
  saveMtmLimits: ReturnType<typeof useSaveMtmLimits>;
  saveAccount: ReturnType<typeof useSaveAccount>;
  atmPremium: ReturnType<typeof useAtmPremiumNow>;
  safeExit: ReturnType<typeof useSafeExit>['executeSafeExit'];
};

/** The dashboard without its screens. */
export const Dashboard = () => {
  const { primaryBroker } = useInstrumentStoreContext();
  Object.assign(hands, {
    cache: useQueryClient(),
    accountId: primaryBroker.id,
    saveMtmLimits: useSaveMtmLimits(),
    saveAccount: useSaveAccount(),
    atmPremium: useAtmPremiumNow(),
    safeExit: useSafeExit().executeSafeExit,
  });
  const instruments = useInstrumentLists();
  return (
    <>
      <output>dashboard</output>
      {instruments && <BrokerMarketSubscription {...instruments} />}
      <TickRules />
      <RulesRunner />
      <MultiBrokerSubscriptions />
    </>
  );
};
