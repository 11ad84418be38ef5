import type { QueryClient } from '@tanstack/react-query';
import dayjs from 'dayjs';
import { enqueueSnackbar } from 'notistack';
import { useEffect, useEffectEvent } from 'react';
import { arePricesFlowing } from '../../../marketdata/page';
import { now, timeToday } from '../../../model';
import { tellUntilClosed } from '../../../ui/page';
import type { TimeBasedEntryRule } from '../../records';
import { useTimeRule } from '../../ruleEntries';
import { timeBasedEntryRules } from '../../ruleLists';
import { marked, type RuleMark } from '../../ruleMark';
import { isValidStrikeValue } from '../../strikeLabels';
import { mayRulesAct } from '../mayRulesAct';
import { isKnown } from '../selectedContract';
import { watchReset } from '../watchReset';
import { type EntryStrikes, entryLegs } from './entryLegs';
import { type EntryPage, entryMarketOf, isSellFirst, mayEnter, useEntryPage } from './entryPage';
import { findEntryStrikes, tellFailedSearch, tellMissingLegs } from './entryStrikes';

const PASS_INTERVAL_MS = 1000;
const OPENING = '09:15:00 AM';
/** An entry that is later than this is not made: the market is no longer the one for which it was meant. */
const PATIENCE_MS = 2 * 60_000;

const dayOf = (time: number): string => new Date(time).toDateString();

/** An entry is not due before the opening. One of an earlier day, which the program has slept through, is over. */
const dueAt = ({ time, addedAt = now() }: Pick<TimeBasedEntryRule, 'time' | 'addedAt'>): number =>
  dayOf(addedAt) === dayOf(now()) ? Math.max(timeToday(time), timeToday(OPENING)) : 0;

const isTooLate = (entry: Pick<TimeBasedEntryRule, 'time' | 'addedAt'>): boolean =>
  now() > dueAt(entry) + PATIENCE_MS;

const tellTooLate = (title: string): void =>
  tellUntilClosed(`${title} was not made: more than two minutes have passed since.`, 'error');

type Entry = Omit<TimeBasedEntryRule, 'id'>;

/** The marks of applied rules that the trader has deleted. That the form drops an applied rule is no deletion. */
const deleted = new WeakSet<RuleMark>();

const place = (page: EntryPage, title: string, entry: Entry, strikes: EntryStrikes): void => {
  tellMissingLegs(title, entry, strikes);
  const { hedgeFlag } = page;
  const quantity = Number(entry.qty) || 0;
  const orders = entryLegs(entryMarketOf(page), strikes, { orderSide: entry.orderSide, quantity, hedgeFlag });
  if (orders.length === 0 || !mayEnter(page, title, orders)) return;
  const isSellFirstCheck = hedgeFlag && isSellFirst(page);
  const message = 'Time Based Entry order execution';
  const logContext = { orders, message, executedAt: now(), isSellFirstCheck };
  void page.send({ orders, isSellFirstCheck, logContext });
};

/** Looks for the strikes, and places the legs. A timed entry waits until the entries before it have been placed. */
const enter = async (
  page: EntryPage,
  title: string,
  entry: Entry,
  timed?: { turn?: Promise<void> },
): Promise<void> => {
  const reset = watchReset(page.contract.cache);
  const strikes = await findEntryStrikes(entry, page.contract);
  await timed?.turn;
  if (reset.end() || (entry.mark && deleted.has(entry.mark))) return;
  if (timed && isTooLate(entry)) tellTooLate(title);
  else if (strikes) place(page, title, entry, strikes);
  else tellFailedSearch(title);
};

/** Enters a row as it stands in the form: it may still lack its strikes or its quantity. */
export const handleTimeBasedEnterNow = async (page: EntryPage, row: Entry): Promise<void> => {
  const title = 'Time based entry';
  const hasLeg = [row.ceStrike, row.peStrike].some(isValidStrikeValue);
  if (hasLeg && Number(row.qty) > 0) return enter(page, title, row);
  const missing = hasLeg ? 'quantity' : 'strike';
  enqueueSnackbar(`${title}: nothing is ordered, the row has no ${missing}.`, { variant: 'error' });
};

/**
 * Marks due rules as applied and answers them; while the market is closed, its prices are silent or the ATM strike is
 * unknown or old, only late ones.
 */
const takeDue = (page: EntryPage): TimeBasedEntryRule[] => {
  const { cache } = page.contract;
  const mayEnter = isKnown(page.contract) && !page.isAtmOld() && mayRulesAct() && arePricesFlowing();
  const due: TimeBasedEntryRule[] = [];
  timeBasedEntryRules.change(
    cache,
    (rule) => !rule.isApplied && (mayEnter ? dueAt(rule) <= now() : isTooLate(rule)),
    (rule) => {
      const applied = marked({ ...rule, isApplied: true });
      due.push(applied);
      return applied;
    },
  );
  return due;
};

export const runTimePass = async (page: EntryPage): Promise<void> => {
  let turn: Promise<void> | undefined;
  for (const rule of takeDue(page)) {
    // A notice may stand until the next day, which may have an entry at the same time.
    const title = `Entry at ${rule.time} on ${dayjs(rule.addedAt ?? now()).format('D MMM')}`;
    if (isTooLate(rule)) tellTooLate(title);
    else turn = enter(page, title, { ...rule, qty: Number(rule.qty) || page.orderQuantity }, { turn });
  }
  await turn;
};

/** Looks every second, since an entry can become too late while no prices come. */
export const useTimeBasedEntryExecution = (): void => {
  const page = useEntryPage();
  useTimeRule();
  const pass = useEffectEvent(() => void runTimePass(page));
  useEffect(() => {
    const timer = setInterval(() => pass(), PASS_INTERVAL_MS);
    return () => clearInterval(timer);
  }, []);
};

/** An id is a place in the list, so the rules that stay are numbered anew. */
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
