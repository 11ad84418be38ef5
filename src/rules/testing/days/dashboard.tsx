import { useExitAllPositions } from '../../../execution/page';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../../model/page';
import { useSingleLegOrders } from '../../../trading/chain/singleLegOrders';
import { SelectPercentage } from '../../../trading/positions/SelectPercentage';
import { usePositionOrders } from '../../../trading/positions/usePositionOrders';
import { TimeBasedExitAll } from '../../../trading/timedExit/TimeBasedExitAll';
import { useExitShare } from '../../page';
import { hands as common, Dashboard as LivesDashboard } from '../lives/dashboard';

const useHands = () => ({
  store: { ...useInstrumentStoreContext(), ...useOrderStoreContext() },
  chain: useSingleLegOrders('Straddle Row'),
  grid: usePositionOrders(),
  exitAll: useExitAllPositions().mutate,
  timedExit: useExitShare(),
});
export type Hands = ReturnType<typeof useHands> & typeof common;

/** What a trader has at hand in this page. */
export const hands = common as Hands;

const DayHands = () => {
  Object.assign(hands, useHands());
  return null;
};

export const Dashboard = () => (
  <>
    <LivesDashboard />
    <SelectPercentage selectedPositions={[]} actionFilter="ALL" />
    <TimeBasedExitAll />
    <DayHands />
  </>
);
