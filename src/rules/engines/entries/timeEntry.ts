import type { QueryClient } from '@tanstack/react-query';
import { useRef } from 'react';
import { useAtmValues } from '../../../marketdata/page';
import { now, timeToday } from '../../../model';
import { useWhenChanged } from '../../../model/page';
import type { TimeBasedEntryRule } from '../../records';
import { useTimeRule } from '../../ruleEntries';
import { timeBasedEntryRules } from '../../ruleLists';
import { marked, type RuleMark } from '../../ruleMark';
import { isKnown } from '../selectedContract';
import { watchReset } from '../watchReset';
import { type EntryStrikes, entryLegs } from './entryLegs';
import { type EntryPage, entryMarketOf, isSellFirst, useEntryPage } from './entryPage';
import { findEntryStrikes, tellFailedSearch, tellMissingLegs } from './entryStrikes';

const PASS_INTERVAL_MS = 1000;

type Entry = Omit<TimeBasedEntryRule, 'id'>;

/** Rules that were deleted after they had been applied. That the form drops an applied rule is no deletion. */
const deleted = new WeakSet<RuleMark>();

const place = (page: EntryPage, title: string, entry: Entry, strikes: EntryStrikes): void => {
  tellMissingLegs(title, entry, strikes);
  const { hedgeFlag } = page;
  const quantity = Number(entry.qty) || 0;
  const orders = entryLegs(entryMarketOf(page), strikes, { orderSide: entry.orderSide, quantity, hedgeFlag });
  if (orders.length === 0) return;
  const isSellFirstCheck = hedgeFlag && isSellFirst(page);
  const message = 'Time Based Entry order execution';
  void page.send({ orders, logContext: { orders, message, executedAt: now(), isSellFirstCheck } });
};

/** Looks for the strikes, and places the legs when the entries before it have been placed. */
const enter = async (page: EntryPage, title: string, entry: Entry, turn?: Promise<void>): Promise<void> => {
  const reset = watchReset(page.contract.cache);
  const strikes = await findEntryStrikes(entry, page.contract);
  await turn;
  if (reset.end() || (entry.mark && deleted.has(entry.mark))) return;
  if (strikes) place(page, title, entry, strikes);
  else tellFailedSearch(title);
};

export const handleTimeBasedEnterNow = (page: EntryPage, row: Entry): Promise<void> =>
  enter(page, 'Time based entry', row);

export const runTimePass = async (page: EntryPage): Promise<void> => {
  const { cache } = page.contract;
  if (!isKnown(page.contract)) return;
  const present = now();
  const due: TimeBasedEntryRule[] = [];
  timeBasedEntryRules.change(
    cache,
    ({ isApplied, time }) => !isApplied && timeToday(time) <= present,
    (rule) => {
      const applied = marked({ ...rule, isApplied: true });
      due.push(applied);
      return applied;
    },
  );
  let turn: Promise<void> | undefined;
  for (const rule of due) {
    turn = enter(
      page,
      `Entry at ${rule.time}`,
      { ...rule, qty: Number(rule.qty) || page.orderQuantity },
      turn,
    );
  }
  await turn;
};

export const useTimeBasedEntryExecution = (): void => {
  const page = useEntryPage();
  const { data: atmValues } = useAtmValues();
  const lastPass = useRef(Number.NEGATIVE_INFINITY);
  useTimeRule();
  useWhenChanged([atmValues], () => {
    if (performance.now() - lastPass.current < PASS_INTERVAL_MS) return;
    lastPass.current = performance.now();
    void runTimePass(page);
  });
};

/** The ids are places: those that stay are counted anew. */
const removeRules = (cache: QueryClient, isMeant: (rule: TimeBasedEntryRule) => boolean): void => {
  if (!timeBasedEntryRules.read(cache).some(isMeant)) return;
  let kept = 0;
  timeBasedEntryRules.change(
    cache,
    () => true,
    (rule) => (isMeant(rule) ? null : { ...rule, id: String(++kept) }),
  );
};

export const dropAppliedTimeRules = (cache: QueryClient): void =>
  removeRules(cache, ({ isApplied }) => Boolean(isApplied));

export const deleteTimeEntryRule = (cache: QueryClient, id: string): void => {
  const mark = timeBasedEntryRules.read(cache).find((rule) => rule.id === id)?.mark;
  if (mark) deleted.add(mark);
  removeRules(cache, (rule) => rule.id === id);
};
