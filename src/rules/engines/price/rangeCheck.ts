import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import type { FlowResult } from '../../../execution';
import { type InstrumentId, navInsDataKey, now, type PositionsStoryRow } from '../../../model';
import { useCacheEntry } from '../../../model/page';
import { rangeCheckKey, rangeCheckRuleKey } from '../../keys';
import { parseRangeCheckOffset } from '../../strikeLabels';
import type { TickPage } from '../../ticks/tickPage';
import { heldBackBy } from '../heldBackBy';
import { intervalOf, isShort, rollLegs, selectedShorts, selectionOf, storyOf } from '../heldPositions';
import { isPausing, mustWait, ordersEnded, placeForRule } from '../ruleOrders';
import { useMarketPass } from '../useMarketPass';

/** Distances from the ATM strike, in intervals out of the money. */
interface Range {
  from: number;
  to: number;
}

const rangeOf = (cache: QueryClient): Range | undefined => {
  const range = cache.getQueryData(rangeCheckKey);
  return range && { from: parseRangeCheckOffset(range.from), to: parseRangeCheckOffset(range.to) };
};

/** The strike to which a short is rolled; nothing until the short has come to the distance `from`. */
export const rangeCheckStrike = (row: PositionsStoryRow, { from, to }: Range, atmStrike: number) => {
  const step = intervalOf(row.instrument) * (row.derivativeType === 'CE' ? 1 : -1);
  const distance = (Number(row.strikePrice) - atmStrike) / step;
  const isReached = to > from ? distance <= from : distance >= from;
  return isReached && distance !== to ? Math.round(atmStrike + to * step) : undefined;
};

const nameOf = ({ tradingSymbol }: PositionsStoryRow): string => `Range check of ${tradingSymbol}`;

const message = 'Range Check Rule Triggered';

/** How many milliseconds a leg counts as being rolled, and how many once the trader has saved the check anew. */
const IN_FLIGHT = 5000;
const FREED_BY_SAVE = 2000;

/** Rolls the shorts of the selected contract that have left their range, one after the other. */
export class RangeCheck {
  #isBusy = false;
  /** When the rolls in flight began. */
  readonly #startTimes = new Map<InstrumentId, number>();
  /** The size of each leg when it was rolled. */
  readonly #quantities = new Map<InstrumentId, number>();

  async pass(page: TickPage): Promise<void> {
    const { cache, primary } = page;
    const rows = storyOf(cache, primary.id);
    const range = rangeOf(cache);
    const selection = selectionOf(cache);
    if (this.#isBusy || !rows || !range || !selection.atmStrike || !selection.expiry) return;
    this.#settle(cache, rows);
    this.#isBusy = true;
    try {
      for (const row of selectedShorts(rows, selection)) {
        const isReached = rangeCheckStrike(row, range, selection.atmStrike) !== undefined;
        const roll = isReached && !isPausing(cache, nameOf(row)) && this.#dueRoll(page, row.instrumentId);
        if (roll) await this.#roll(page, roll.row, roll.strike);
      }
    } finally {
      this.#isBusy = false;
    }
  }

  #settle(cache: QueryClient, rows: readonly PositionsStoryRow[]): void {
    if (this.#quantities.size === 0) return;
    const shorts = new Map(rows.filter(isShort).map((row) => [row.instrumentId, -row.netQuantity]));
    for (const [id, start] of this.#startTimes) {
      if (!shorts.has(id)) this.#arm(cache, id);
      else if (performance.now() - start > IN_FLIGHT) this.#startTimes.delete(id);
    }
    for (const [id, quantity] of this.#quantities) if ((shorts.get(id) ?? 0) > quantity) this.#arm(cache, id);
  }

  #arm(cache: QueryClient, id: InstrumentId): void {
    this.#startTimes.delete(id);
    this.#quantities.delete(id);
    cache.setQueryData(rangeCheckRuleKey(id), (rule) => rule && { ...rule, isApplied: false });
  }

  /** The roll of a leg, if still due. Everything is read again, since the roll of the leg before has taken its time. */
  #dueRoll(page: TickPage, id: InstrumentId) {
    const { cache, primary } = page;
    const range = rangeOf(cache);
    const selection = selectionOf(cache);
    const row = storyOf(cache, primary.id)?.find(({ instrumentId }) => instrumentId === id);
    if (!range || !selection.atmStrike || !row || selectedShorts([row], selection).length === 0)
      return undefined;
    const strike = rangeCheckStrike(row, range, selection.atmStrike);
    if (strike === undefined) return undefined;

    const rule = cache.getQueryData(rangeCheckRuleKey(id));
    const start = this.#startTimes.get(id);
    const isInFlight = start !== undefined && !(rule && performance.now() - start > FREED_BY_SAVE);
    const name = nameOf(row);
    const isHeldUp = rule?.isApplied || isInFlight || mustWait(page, name, [row]);
    return isHeldUp || heldBackBy(page, name, rollLegs(row, strike)) ? undefined : { row, strike };
  }

  async #roll(page: TickPage, row: PositionsStoryRow, strike: number): Promise<void> {
    const { cache } = page;
    const { instrumentId: id, strikePrice, derivativeType } = row;
    this.#startTimes.set(id, performance.now());
    this.#quantities.set(id, -row.netQuantity);
    cache.setQueryData(rangeCheckRuleKey(id), (rule) => ({ ...rule, isApplied: true }));
    const logContext = {
      strike: strikePrice,
      derivativeType,
      message,
      targetStrike: strikePrice,
      executedAt: now(),
    };
    const name = nameOf(row);
    const orders = rollLegs(row, strike);
    const answer = placeForRule(page, name, { orders, logContext, isRoll: true });
    const told = answer.then((result) => this.#tellOutcome(cache, row, strike, result));
    await Promise.race([told, ordersEnded(page, name)]);
  }

  #tellOutcome(cache: QueryClient, row: PositionsStoryRow, strike: number, result: FlowResult): void {
    const { instrumentId: id, tradingSymbol } = row;
    if (result === 'successful') {
      enqueueSnackbar(`${message}: ${tradingSymbol} rolled to ${strike}`, { variant: 'success' });
      return;
    }
    console.error('Error executing Range Check orders for:', tradingSymbol, result);
    enqueueSnackbar(`Range Check order failed for ${tradingSymbol}: ${result}`, { variant: 'error' });
    // After "incomplete" a part of the roll may stand at the broker.
    if (result === 'refused') this.#arm(cache, id);
  }
}

export const useRangeCheckRuleExecution = (): void => {
  const [engine] = useState(() => new RangeCheck());
  const { data: selection } = useCacheEntry(navInsDataKey);
  const { data: range } = useCacheEntry(rangeCheckKey);
  const watched = [selection, range];
  useMarketPass('Error in the range check:', (page) => engine.pass(page), { watched });
};
