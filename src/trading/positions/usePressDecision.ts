import { useQueryClient } from '@tanstack/react-query';
import { brokerAccountsKey, roundingOf, userSettingsKey } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { decidePress, type Press, type PressedOrder } from './decidePress';
import { familyPlaceOf, leftToClose, whyLeftOut } from './familyPlace';
import { useContractDetails } from './useContractDetails';

/** An order, or why there is none. */
export interface Decision {
  order: PressedOrder;
  refusal?: string;
}

/** Answers what a press on a row orders, and where. */
export const usePressDecision = () => {
  const cache = useQueryClient();
  const { primaryBroker, positionBroker } = useInstrumentStoreContext();
  const contractOf = useContractDetails();
  return (press: Press): Decision => {
    if (positionBroker.id === primaryBroker.id) {
      // A press for more units than the row holds opens the other side.
      const isExit = press.held > 0 && press.units <= press.held;
      return { order: { ...press, isExit, isAlone: false, unitsHere: press.units } };
    }
    const accounts = cache.getQueryData(brokerAccountsKey)?.data;
    const account = accounts?.find(({ id }) => id === positionBroker.id) ?? positionBroker;
    const rounding = roundingOf(cache.getQueryData(userSettingsKey));
    const lots = { size: contractOf(press.tradingSymbol).LotSize || 1, rounding };
    const held = press.held && leftToClose(cache, account.id, press);
    const place = familyPlaceOf(cache, account, primaryBroker, press);
    const order = decidePress({ ...press, held }, place, lots);
    return { order, refusal: whyLeftOut(cache, account, order) };
  };
};
