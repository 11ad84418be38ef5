import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useRef, useState } from 'react';
import { stopNaming } from '../../../execution/underway';
import { quoteKey } from '../../../marketdata';
import { setting } from '../../../model';
import { type SlTargetRecord, slTargetKey } from '../../../orderupdates';
import { clearedSlTarget, type SlTargetKind, writeSlTarget } from '../../../orderupdates/page';
import { useSLTargetPositionData, useSyncBrokerSlOrders } from '../../../rules/page';
import { useUserSettings } from '../../../shell/account/page';
import type { PositionGridRow } from '../../records';
import { defaultCode, refusalOf, withWord } from './slTargetLevels';

/** Several changes in a row reach the broker as one. */
const SYNC_DELAY_MS = 800;

/** Stop loss or target of one position, and the ways to change it. */
export const useSlTarget = (
  kind: SlTargetKind,
  { instrumentId, tableType, tradingSymbol }: PositionGridRow,
) => {
  const cache = useQueryClient();
  const { data: settings } = useUserSettings();
  const record = useSLTargetPositionData(kind, instrumentId).data?.data;
  const syncBrokerSlOrders = useSyncBrokerSlOrders();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** The quantity code that the user chose last: a record that the rules have cleared holds none. */
  const [chosenCode, setChosenCode] = useState<string>();
  const codeOf = (held: SlTargetRecord | undefined) => held?.qty || chosenCode || defaultCode(kind, settings);

  const write = (next: SlTargetRecord) => writeSlTarget(cache, kind, instrumentId, next);
  /** Starts from the record as it is now: the rules may have moved it since the cell was drawn. */
  const change = (changesOf: (held: SlTargetRecord | undefined) => SlTargetRecord) => {
    const held = cache.getQueryData(slTargetKey(kind, instrumentId))?.data;
    write({ ...held, ...changesOf(held), isManual: true });
  };
  const scheduleSync = () => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => void syncBrokerSlOrders(), SYNC_DELAY_MS);
  };
  const lastPrice = () => cache.getQueryData(quoteKey(instrumentId)) || undefined;
  const anchors = () => {
    const price = lastPrice();
    return { slAnchorPrice: price, highestPriceSeen: price, lowestPriceSeen: price };
  };

  return {
    record,
    code: codeOf(record),
    clear: () => {
      write({ ...clearedSlTarget, qty: record?.qty ?? null });
      scheduleSync();
    },
    /** Answers whether the level is accepted; otherwise a notice says what is wrong with it. */
    save: (value: number): boolean => {
      const refusal = refusalOf(kind, tableType, value, lastPrice());
      if (refusal) {
        enqueueSnackbar(refusal, { variant: 'error' });
        return false;
      }
      change((held) => ({ value, trailing: held?.trailing ?? false, qty: codeOf(held), ...anchors() }));
      scheduleSync();
      stopNaming(cache, (open) => open.tradingSymbol === tradingSymbol);
      return true;
    },
    toggleSlTrailing: () => {
      if (setting(settings, 'sl_broker')) {
        enqueueSnackbar('Broker SL cannot be set as trailing', { variant: 'warning' });
        return;
      }
      change((held) => ({
        value: held?.value ?? 0,
        trailing: !held?.trailing,
        qty: codeOf(held),
        ...anchors(),
      }));
    },
    changeSlTargetQtyCode: (word: Parameters<typeof withWord>[1]) => {
      change((held) => {
        const qty = withWord(codeOf(held), word);
        setChosenCode(qty);
        return { qty };
      });
      scheduleSync();
    },
  };
};
