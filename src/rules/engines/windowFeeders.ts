import { useTheme } from '@mui/material/styles';
import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { mtmHistoryAccountKey } from '../../execution';
import { getBrokerWisePositions } from '../../execution/page';
import { atmValuesKey, feedIndexIds, readQuote } from '../../marketdata';
import { standingNotice, useAtmUpdate } from '../../marketdata/page';
import {
  ATM_TRACKED_SYMBOLS,
  type BrokerAccount,
  backupMtmHistoryKey,
  brokerAccountsKey,
  indexContractExpirationsKey,
  inUserOrder,
  mtmHistoryKey,
  shownAccount,
  type ThemeMode,
  takesPart,
  userSettingsKey,
  utcDay,
} from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { type IpcBridge, ipcBridge } from '../../shell/bridge/page';
import type { MtmChartWindowData, PositionWindowLiveData } from '../../shell/records';
import { accountById, accountsOf, isTradingOnPaper } from '../reconcile/family';

const POSITIONS_ROUND_MS = 150;
const MTM_ROUND_MS = 250;

/** Runs rounds in the desktop program alone. A round is left out while the one before waits for the main process. */
const useFeeder = (intervalMs: number, round: (bridge: IpcBridge) => Promise<void>): void => {
  const runRound = useEffectEvent(round);
  useEffect(() => {
    const bridge = ipcBridge();
    if (!bridge) return;
    let isBusy = false;
    const timer = setInterval(async () => {
      if (isBusy) return;
      isBusy = true;
      await runRound(bridge).catch((failure) => console.error('A window could not be fed:', failure));
      isBusy = false;
    }, intervalMs);
    return () => clearInterval(timer);
  }, [intervalMs]);
};

const positionWindowData = (cache: QueryClient): PositionWindowLiveData => {
  const userSettings = cache.getQueryData(userSettingsKey);
  const copying = accountsOf(cache).filter(takesPart);
  return {
    brokerData: getBrokerWisePositions(inUserOrder(copying, userSettings), cache),
    indexContractExpirations: cache.getQueryData(indexContractExpirationsKey),
    userSettings,
    standingNotice: standingNotice(),
  };
};

const feedPositionWindow = async (cache: QueryClient, bridge: IpcBridge): Promise<void> => {
  if (await bridge.invoke('is-position-window-open'))
    bridge.send('position-window-data', positionWindowData(cache));
};

export const usePositionWindowFeeder = (): void => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const updateAtmValue = useAtmUpdate();

  /** An underlying whose price came before its contracts, or some time after them, has no ATM values until it moves. */
  const fillAtmValues = () => {
    const ids = feedIndexIds(primaryBroker.brokerName);
    const known = cache.getQueryData(atmValuesKey) ?? {};
    for (const symbol of ATM_TRACKED_SYMBOLS) {
      const instrumentId = ids[symbol];
      if (known[symbol]?.spotPrice || instrumentId === undefined) continue;
      const spotPrice = readQuote(cache, instrumentId) ?? 0;
      if (spotPrice || !known[symbol]) void updateAtmValue(symbol, { instrumentId, spotPrice });
    }
  };
  useFeeder(POSITIONS_ROUND_MS, async (bridge) => {
    fillAtmValues();
    await feedPositionWindow(cache, bridge);
  });
};

/** One account's day, with which the MTM history window starts and is kept current. */
export const mtmWindowData = (
  cache: QueryClient,
  account: BrokerAccount,
  theme: ThemeMode,
): MtmChartWindowData => {
  const accounts = cache.getQueryData(brokerAccountsKey)?.data;
  return {
    theme,
    primaryBroker: shownAccount(account),
    brokerData: accounts && { data: accounts.map(shownAccount) },
    data: cache.getQueryData(mtmHistoryKey(utcDay(), account.id)),
    backupData: cache.getQueryData(backupMtmHistoryKey(utcDay(), account.id)),
  };
};

export const useMtmWindowFeeder = (): void => {
  const cache = useQueryClient();
  const { mode } = useTheme().palette;
  const { primaryBroker } = useInstrumentStoreContext();
  useFeeder(MTM_ROUND_MS, async (bridge) => {
    if (!(await bridge.invoke('is-mtmhistory-window-open'))) return;
    const chosenId = Number(cache.getQueryData(mtmHistoryAccountKey));
    const chosen = isTradingOnPaper(cache) ? undefined : accountById(cache, chosenId);
    bridge.send('mtmhistory-window-data', mtmWindowData(cache, chosen ?? primaryBroker, mode));
  });
};
