import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { Dashboard as TradersDashboard } from '../../../dashboard/Dashboard';
import { useInstrumentStoreContext } from '../../../model/page';
import { useAtmPremiumNow } from '../../engines/atmLimits/atmPremium';
import { useSafeExit, useSaveMtmLimits } from '../../page';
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

const Hands = () => {
  const { primaryBroker } = useInstrumentStoreContext();
  Object.assign(hands, {
    cache: useQueryClient(),
    accountId: primaryBroker.id,
    saveMtmLimits: useSaveMtmLimits(),
    saveAccount: useSaveAccount(),
    atmPremium: useAtmPremiumNow(),
    safeExit: useSafeExit().executeSafeExit,
  });
  return null;
};

/** The trader's dashboard, with his hands beside it. Inside it, whatever moves them would draw all of it anew. */
export const Dashboard = () => (
  <>
    <output>dashboard</output>
    <TradersDashboard />
    <Hands />
  </>
);
