import type { TradingSymbol } from '../model';
import { ledgerPart } from '../model/storage/storedKey';
import type { KeptExits } from './placement/owed/owedExits';
import type { KeptSides, MissedExit, OrderLeft } from './placement/underway/accountOrders';
import type { LeftOpen, Orphans } from './placement/underway/exitedOption';

type ByAccount<Value> = (readonly [accountId: number, value: Value])[];

export const keptOrders = ledgerPart<{ isNetWise: boolean; accounts: ByAccount<KeptSides> }>('orders');
/** Orders of earlier pages that have never left. */
export const keptUnsentOrders = ledgerPart<OrderLeft[]>('unsent');
/** What exits should have closed, and nobody has closed since. */
export const keptMissedExits = ledgerPart<ByAccount<MissedExit[]>>('missed', { outlivesNight: true });
export const keptExits = ledgerPart<KeptExits>('exits', { outlivesNight: true });
/** What is owed on paper waits for the next page that trades on paper. */
export const keptPaperExits = ledgerPart<KeptExits>('paperExits', { outlivesNight: true });
/** What a notice has named as open. */
export const keptOpen = ledgerPart<LeftOpen[]>('open');
export const keptPaperOpen = ledgerPart<LeftOpen[]>('paperOpen');
/** Orders left by closed positions, with the positions that were open: those closed by now may leave more of them. */
export const keptOrphans = ledgerPart<{
  orphans: Orphans[];
  /** By account and order. An earlier version has not kept it. */
  heldBeside?: [string, number][];
  held: ByAccount<{ tradingSymbol: TradingSymbol; netQuantity: number }[]>;
}>('orphans');
/** Options that a notice has named as held by family accounts alone. */
export const keptHeldAlone = ledgerPart<TradingSymbol[]>('heldAlone');
