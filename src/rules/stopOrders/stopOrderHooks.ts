import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffectEvent } from 'react';
import { useOrderLatency } from '../../execution/page';
import { useAtmValues } from '../../marketdata/page';
import { useOrderStoreContext, useTimeStoreContext, useWhenChanged } from '../../model/page';
import { type StopOrderPage, StopOrderSync } from './syncStopOrders';

/** A page has one cache, and with it one that changes stop orders. */
const syncs = new WeakMap<QueryClient, StopOrderSync>();

const syncOf = ({ cache }: StopOrderPage): StopOrderSync => {
  const sync = syncs.get(cache) ?? new StopOrderSync();
  syncs.set(cache, sync);
  return sync;
};

const useStopOrderPage = (): StopOrderPage => {
  const cache = useQueryClient();
  const { setTimestamp } = useOrderLatency();
  const { orderQuantity } = useOrderStoreContext();
  return { cache, orderQuantity, setTimestamp };
};

/** Brings the stop orders at the primary's broker in line with the stop losses, at once. */
export const useSyncBrokerSlOrders = (): (() => Promise<void>) => {
  const page = useStopOrderPage();
  return () => syncOf(page).run(page);
};

/** Does the same now and then while prices move, but not while positions do. */
export const useBrokerSlVerify = (): void => {
  const page = useStopOrderPage();
  const { isExecutingSlRef } = useTimeStoreContext();
  const { data: atmValues } = useAtmValues();
  const check = useEffectEvent(() => {
    if (!isExecutingSlRef.current) void syncOf(page).check(page);
  });
  // The ATM values are the clock of the rules.
  useWhenChanged([atmValues], () => check());
};
