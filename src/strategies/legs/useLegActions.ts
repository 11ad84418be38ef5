import { useTheme } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import type { CustomOrderLeg } from '../../execution';
import { limitRefusal, useCustomBuy, useCustomSell } from '../../execution/page';
import { onlyCloses } from '../../execution/underway';
import { quoteKey } from '../../marketdata';
import { allowedQuantity, getInstrumentDetails, type InstrumentId, now } from '../../model';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { forEachIndex } from '../../rules/page';
import { ipcBridge } from '../../shell/bridge/page';
import { isRefusedQuantity, wasLeftEmpty } from '../../trading/page';
import type { LegContract, LegScreen } from '../records';
import { legSymbol, validateCustomOrderLegs, validatePayoffLegs } from './legs';

const LOG_MESSAGES = { custom: 'User Action Custom Order', prebuilt: 'User Action Prebuilt Strategy' };

/** The legs on a screen. */
export interface LegList {
  legs: readonly CustomOrderLeg[];
  setLegs: (legs: CustomOrderLeg[]) => void;
  contract: LegContract;
  screen: LegScreen;
}

const useLegSizes = ({ underlying }: LegContract) => {
  const cache = useQueryClient();
  const { indexContractExpirations } = useInstrumentStoreContext();
  const { orderQuantity } = useOrderStoreContext();
  const lotOf = (day: string) => getInstrumentDetails(indexContractExpirations, underlying, day).LotSize;

  /**
   * The order quantity may have just been typed, or be in the lots of another contract, so it is rounded to whole lots.
   * That comes before it is multiplied, or the ratio of the legs would bend.
   */
  const quantityOf = ({ multiplier, expiry }: CustomOrderLeg) => {
    const lot = lotOf(expiry);
    return multiplier * (orderQuantity && lot ? allowedQuantity(cache, orderQuantity, lot) : orderQuantity);
  };
  return { quantityOf, lotsOf: (leg: CustomOrderLeg) => quantityOf(leg) / lotOf(leg.expiry) };
};

/** Sends all legs side by side, each as an order of its own; the placement core reports what fails. */
export const usePlaceLegs = ({ legs, setLegs, contract, screen }: LegList) => {
  const cache = useQueryClient();
  const { mutateAsync: buy } = useCustomBuy(false);
  const { mutateAsync: sell } = useCustomSell(false);
  const { quantityOf, lotsOf } = useLegSizes(contract);
  const { orderQuantity } = useOrderStoreContext();
  const { primaryBroker } = useInstrumentStoreContext();
  const [isPlacing, setIsPlacing] = useState(false);

  const orderOf = (leg: CustomOrderLeg) => {
    const tradingSymbol = legSymbol(contract.underlying, leg);
    const action = leg.type === 'Buy' ? ('BUY' as const) : ('SELL' as const);
    const netQuantity = quantityOf(leg);
    const closes = onlyCloses(cache, { side: action, tradingSymbol, units: netQuantity });
    // An exit closes what each account holds. Beside other legs, each account has to get the same share of all.
    return { leg, tradingSymbol, action, netQuantity, closes, isExit: closes && legs.length === 1 };
  };

  const send = (
    { leg, tradingSymbol, action, netQuantity: quantity, isExit }: ReturnType<typeof orderOf>,
    smallestLegLots: Record<string, number>,
  ) => {
    const order = {
      tradingSymbol,
      isExit,
      orderType: leg.orderType,
      limitPrice: leg.limitPrice,
      smallestLegLots: isExit ? undefined : smallestLegLots,
      logContext: { strikePrice: Number(leg.strike), message: LOG_MESSAGES[screen], executedAt: now() },
    };
    return action === 'BUY'
      ? buy({ ...order, exitQty: quantity })
      : sell({ ...order, orderQuantity: quantity, isHedge: false });
  };

  /** Without a last price, a protected order would go out at any price, and on paper none at the market would fill. */
  const lacksPrice = ({ leg: { orderType, instrumentId }, closes }: ReturnType<typeof orderOf>): boolean => {
    const needsPrice = primaryBroker.isPaperTrade ? orderType !== 'Limit' : orderType === 'Market Protection';
    return !closes && needsPrice && !cache.getQueryData(quoteKey(instrumentId));
  };

  const placeOrders = async () => {
    const { hasValidationError, hasOppositeLegs, updatedOrders } = validateCustomOrderLegs(
      legs,
      contract,
      screen,
    );
    if (hasOppositeLegs) enqueueSnackbar("Can't sell and buy the same strike!", { variant: 'error' });
    if (hasValidationError) return setLegs(updatedOrders);
    if (isRefusedQuantity(wasLeftEmpty() ? 0 : orderQuantity)) return;
    // All legs go out or none. Some of them alone are another trade: a sold one may lack the bought one that covers it.
    const orders = legs.map(orderOf);
    const unpriced = orders.find(lacksPrice);
    const refusal = limitRefusal(cache, orders) ?? (unpriced && `${unpriced.tradingSymbol} has no price yet`);
    if (refusal) return void enqueueSnackbar(`${refusal}. No leg was sent.`, { variant: 'error' });
    setIsPlacing(true);
    const smallestLegLots = { [contract.underlying]: Math.min(...legs.map(lotsOf)) };
    await Promise.allSettled(orders.map((order) => send(order, smallestLegLots)));
    setIsPlacing(false);
  };
  return { placeOrders, isPlacing };
};

/** Opens the payoff window with the legs; a plain browser has none. */
export const useOpenPayoff = ({ legs, setLegs, contract }: LegList) => {
  const cache = useQueryClient();
  const { palette } = useTheme();
  const { thirdPartyBroker } = useInstrumentStoreContext();
  const { quantityOf } = useLegSizes(contract);
  const lastPrice = (id: InstrumentId) => cache.getQueryData(quoteKey(id)) ?? 0;

  return () => {
    const desktop = ipcBridge();
    if (!desktop) return;
    const { hasValidationError, updatedOrders } = validatePayoffLegs(legs);
    if (hasValidationError) return setLegs(updatedOrders);
    desktop.send('open-window-b', {
      theme: palette.mode,
      instrument: contract.underlying,
      instrumentQuotes: forEachIndex(thirdPartyBroker, lastPrice),
      customOrders: legs.map((leg) => ({
        premium: leg.orderType === 'Limit' ? Number(leg.limitPrice) : lastPrice(leg.instrumentId),
        strikePrice: Number(leg.strike),
        qty: quantityOf(leg),
        type: leg.derivativeType,
        action: leg.type,
        instrumentName: contract.underlying,
      })),
    });
  };
};
