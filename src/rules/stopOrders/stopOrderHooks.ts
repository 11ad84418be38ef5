import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useEffect, useEffectEvent, useRef } from 'react';
import { useOrderLatency } from '../../execution/page';
import { listenForExits } from '../../execution/underway';
import { useAtmValues } from '../../marketdata/page';
import { accountLabel, perPage, primaryBrokerKey, type TradingSymbol, userSettingsKey } from '../../model';
import {
  useInstrumentStoreContext,
  useOrderStoreContext,
  useTimeStoreContext,
  useWhenChanged,
} from '../../model/page';
import { useUserSettings } from '../../shell/account/page';
import { areStopsAtBroker, canHoldStops, wantsStopsAtBroker } from './areStopsAtBroker';
import { type StopOrderPage, StopOrderSync } from './syncStopOrders';

const syncOn = perPage(() => new StopOrderSync());

const syncOf = ({ cache }: StopOrderPage): StopOrderSync => syncOn(cache);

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

/** Takes the stop orders back before another account becomes the primary: nothing would keep them in line any more. */
export const useStopOrderRelease = () => {
  const page = useStopOrderPage();
  const { cache } = page;
  const restore = () => syncOf(page).resume(page);
  const release = async (): Promise<boolean> => {
    const primary = cache.getQueryData(primaryBrokerKey);
    if (!primary || !areStopsAtBroker(cache.getQueryData(userSettingsKey), primary)) return true;
    if (await syncOf(page).suspend(cache, primary)) return true;
    restore();
    const brokerId = accountLabel(primary);
    const notice = `${brokerId} stays the primary: its stop-loss orders could not be cancelled. Cancel them at the broker, or switch off "SL At Broker" in the settings.`;
    enqueueSnackbar(notice, { variant: 'error', brokerId, persist: true });
    return false;
  };
  return { release, restore };
};

/** Checks the stop orders now and then while prices move, but not while the positions change. */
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

/** Makes the primary's stop orders smaller for every order that closes, so that none fills beside it. */
export const useStopOrdersGivingWay = (): void => {
  const page = useStopOrderPage();
  const { cache } = page;
  const giveWay = useEffectEvent((accountId: number, tradingSymbol: TradingSymbol) => {
    if (accountId === cache.getQueryData(primaryBrokerKey)?.id) syncOf(page).giveWay(page, tradingSymbol);
  });
  useEffect(() => listenForExits(cache, (...exit) => giveWay(...exit)), [cache]);
};

/** Takes the stop orders back once they are unwanted: beside the program's own stop losses they would close twice. */
export const useStopOrderWithdrawal = (): void => {
  const page = useStopOrderPage();
  const { primaryBroker: primary } = useInstrumentStoreContext();
  const { data: settings } = useUserSettings();
  const wasWanted = useRef(false);
  useWhenChanged([settings], () => {
    if (!settings) return;
    const isWanted = wantsStopsAtBroker(settings);
    if (wasWanted.current && !isWanted && canHoldStops(settings, primary))
      void syncOf(page).withdraw(page.cache, primary);
    wasWanted.current = isWanted;
  });
};
