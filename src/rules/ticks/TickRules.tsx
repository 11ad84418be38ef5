import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import type { MarketTick } from '../../marketdata';
import { registerTickHandler } from '../../marketdata/page';
import { useInstrumentStoreContext } from '../../model/page';
import { registerFailedPriceRuleHandler, registerPrimaryFillHandler } from '../../orderupdates/page';
import { useAtmPremiumNow } from '../engines/atmLimits/atmPremium';
import { useMtm } from '../mtm/mtmHooks';
import { useMtmLimitWatch } from '../mtm/watchMtmLimits';
import { useStopOrderFills } from '../stopOrders/stopOrderFills';
import {
  useStopOrdersGivingWay,
  useStopOrderWithdrawal,
  useSyncBrokerSlOrders,
} from '../stopOrders/stopOrderHooks';
import { followPrices } from './followPrices';
import { lookAtLevels } from './lookAtLevels';
import { usePredefinedLevels } from './predefinedLevels';
import { rearmPriceRule } from './rearmPriceRule';
import { useSilenceWatch } from './useSilenceWatch';
import { useTickPage } from './useTickPage';

/** Watches over the positions while the feed of the primary account runs. Shows nothing. */
export const TickRules = () => {
  const cache = useQueryClient();
  const pageNow = useTickPage();
  const { primaryBroker: primary } = useInstrumentStoreContext();
  useMtm();
  useMtmLimitWatch(primary);
  useStopOrderFills();
  useStopOrderWithdrawal();
  useStopOrdersGivingWay();
  const protectPositions = usePredefinedLevels();
  useSilenceWatch(primary, useAtmPremiumNow());

  const follow = useEffectEvent((ticks: readonly MarketTick[]) => {
    followPrices(ticks, pageNow());
    protectPositions();
  });
  useEffect(() => registerTickHandler((ticks) => follow(ticks)), []);

  const lookAgain = useEffectEvent(() => {
    lookAtLevels(pageNow());
    protectPositions();
  });
  useEffect(() => {
    const timer = setInterval(() => lookAgain(), 1000);
    return () => clearInterval(timer);
  }, []);

  const syncStopOrders = useEffectEvent(useSyncBrokerSlOrders());
  useEffect(() => registerPrimaryFillHandler(() => void syncStopOrders()), []);

  useEffect(() => registerFailedPriceRuleHandler((code, id) => rearmPriceRule(cache, code, id)), [cache]);
  return null;
};
