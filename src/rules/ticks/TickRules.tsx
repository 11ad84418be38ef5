import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { useCustomBuy, useCustomSell } from '../../execution/page';
import type { MarketTick } from '../../marketdata';
import { registerTickHandler } from '../../marketdata/page';
import { userSettingsKey } from '../../model';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { registerPrimaryFillHandler } from '../../orderupdates/page';
import { useMtm } from '../mtm/mtmHooks';
import { useStopOrderFills } from '../stopOrders/stopOrderFills';
import { useSyncBrokerSlOrders } from '../stopOrders/stopOrderHooks';
import { followPrices } from './followPrices';
import { usePredefinedLevels } from './predefinedLevels';

/** Watches over the positions while the feed of the primary account runs. Shows nothing. */
export const TickRules = () => {
  const cache = useQueryClient();
  const { primaryBroker: primary } = useInstrumentStoreContext();
  const { orderQuantity } = useOrderStoreContext();
  const { mutateAsync: buy } = useCustomBuy(true);
  const { mutateAsync: sell } = useCustomSell(true);
  useMtm();
  useStopOrderFills();
  const protectPositions = usePredefinedLevels();

  const follow = useEffectEvent((ticks: readonly MarketTick[]) => {
    const settings = cache.getQueryData(userSettingsKey) ?? {};
    followPrices(ticks, { cache, settings, primary, orderQuantity, buy, sell });
    protectPositions();
  });
  useEffect(() => registerTickHandler((ticks) => follow(ticks)), []);

  const syncStopOrders = useEffectEvent(useSyncBrokerSlOrders());
  useEffect(() => registerPrimaryFillHandler(() => void syncStopOrders()), []);
  return null;
};
