import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { FlowResult, OrderLeg } from '../../../execution';
import { type ActingLevel, limitRefusal, nextPause } from '../../../execution/page';
import { callOffEntriesOf } from '../../../execution/underway';
import type { LogContext } from '../../../gateway';
import { pause, primaryBrokerKey } from '../../../model';
import { exitByStoredLevel, type RuleLevel } from '../../decidedLevels';
import { calendarRules, churningRules, pairRules, type RuleList, ratioRules } from '../../ruleLists';
import type { RuleMark, StepName } from '../../ruleMark';
import type { ExpiringRules } from '../contractOfRule';
import type { SendLegs } from '../orderLegs';
import { areAllRejected, areTaken, placeForRule } from '../ruleOrders';
import { isClosedAlready, legsNotHeld } from './legsNotHeld';

/** One thing that a pair, churning, calendar or ratio rule does. */
export interface RuleStep<Rule> {
  name: StepName;
  orders: OrderLeg[];
  /** The fields of the record that the step changes; null removes the rule. */
  change: Partial<Rule> | null;
  logContext: LogContext;
}

export interface StepPage {
  cache: QueryClient;
  send: SendLegs;
}

export type SteppingKind<Rule> = ExpiringRules<Rule>;

type Marked = { mark: RuleMark };

/** Marks a step's orders. An exit is cut to what each account holds, and with `isWhole` leaves nothing of the leg. */
const withLegsMarked = <Rule extends Marked>({ mark }: Rule, step: RuleStep<Rule>): RuleStep<Rule> => {
  const { name, orders } = step;
  if (name === 'entry' || name === 'averaging')
    return { ...step, orders: orders.map((leg) => ({ ...leg, rule: mark.id })) };
  const isWhole = name !== 'booking';
  return { ...step, orders: orders.map((leg) => ({ ...leg, isExit: true, isWhole })) };
};

/**
 * An exit that ends the rule closes only what the rule has opened, so entries that have not left yet are called off and
 * subtracted. If nothing of a leg has left at the primary, its exit keeps its size, since the family may hold that leg
 * alone.
 */
const withoutUnsent = <Rule extends Marked>(
  cache: QueryClient,
  { mark }: Rule,
  step: RuleStep<Rule>,
): RuleStep<Rule> => {
  if (!step.orders.some(({ isWhole }) => isWhole)) return step;
  const primaryId = cache.getQueryData(primaryBrokerKey)?.id;
  const unsent = callOffEntriesOf(cache, mark.id).filter(({ accountId }) => accountId === primaryId);
  const unitsOf = ({ tradingSymbol, action }: OrderLeg) =>
    unsent.find((entry) => entry.tradingSymbol === tradingSymbol && entry.side !== action)?.units ?? 0;
  const orders = step.orders.map((leg) => {
    const left = leg.netQuantity - unitsOf(leg);
    return left > 0 ? { ...leg, netQuantity: left } : leg;
  });
  return { ...step, orders };
};

/** Writes the rule as its steps leave it, then sends their orders: the next ones are sized from the record. */
export const takeSteps = <Rule extends Marked>(
  page: StepPage,
  kind: SteppingKind<Rule>,
  rule: Rule,
  decided: RuleStep<Rule>[],
): Promise<FlowResult[]> => {
  const marked = decided.map((step) => withLegsMarked(rule, step));
  const closing = marked.flatMap(({ orders }) => orders).filter(({ isExit }) => isExit);
  const missing = legsNotHeld(page.cache, closing);
  const steps = marked.map((step) => withoutUnsent(page.cache, rule, step));
  const records = [rule];
  for (const { change } of steps) records.push({ ...records.at(-1)!, ...change });
  // A rule that ends stays in the list until its exit has closed everything.
  kind.list.change(page.cache, isSameAs(rule), () => records.at(-1)!);

  const answers = steps.map((step, place) => sendStep(page, kind, records[place]!, step));
  warnUnlessHeld(kind.titleOf(rule), missing);
  return Promise.all(answers);
};

/** Refuses an entry by hand, and says so, while the rule's last orders may still be refused. Answers whether it has. */
export const refuseIfWaiting = <Rule extends Marked>(kind: SteppingKind<Rule>, rule: Rule): boolean => {
  if (!rule.mark.isWaiting) return false;
  enqueueSnackbar(`${kind.titleOf(rule)}: its last orders are not answered yet.`, { variant: 'error' });
  return true;
};

export const isSameAs =
  ({ mark }: Marked) =>
  (other: Marked): boolean =>
    other.mark === mark;

/** Sends no order of a step if the trader's own limits refuse a leg: the others alone would be another trade. */
const sendAllOrNone = async (
  { cache, send }: StepPage,
  step: string,
  batch: Parameters<typeof placeForRule>[2],
) => {
  const opening = batch.orders.filter(({ isExit }) => !isExit);
  const refusal = limitRefusal(cache, opening);
  if (!refusal) return placeForRule({ cache, placeLegs: send }, step, batch);
  enqueueSnackbar(refusal, { variant: 'error' });
  return 'refused';
};

export const steppingLists: Pick<RuleList<Marked>, 'read' | 'change'>[] = [
  pairRules,
  churningRules,
  calendarRules,
  ratioRules,
] as never;

/**
 * Lets the exit of a rule act as that of a level. `answer` hears whether the step has come to nothing, and restores the
 * rule's record then. Without it, the record is restored here.
 */
export const actingRule = (
  cache: QueryClient,
  { id, isEnd, isRemoved, before }: RuleLevel,
  answer?: (isRefused: boolean) => void,
): ActingLevel => {
  const isMeant = ({ mark }: Marked) => mark.id === id;
  const list = steppingLists.find((each) => each.read(cache).some(isMeant));
  const find = () => list?.read(cache).find(isMeant);
  const takeBack = () => list?.change(cache, isMeant, (rule) => ({ ...rule, ...before }));
  return {
    isWanted: () => find() !== undefined,
    settle: async (isPaid) => {
      const mark = find()?.mark;
      if (mark && isEnd) mark.isExiting = true;
      const isOver = await isPaid;
      if (answer) answer(!isOver);
      else if (!isOver) takeBack();
      if (isOver && isRemoved) list?.change(cache, isMeant, () => null);
      // An exit that was not paid is tried again in a while.
      if (!isOver) await pause(nextPause());
      if (mark && isEnd) mark.isExiting = false;
    },
  };
};

const sendStep = async <Rule extends Marked>(
  page: StepPage,
  kind: SteppingKind<Rule>,
  before: Rule,
  { name, orders, change, logContext }: RuleStep<Rule>,
): Promise<FlowResult> => {
  const { cache } = page;
  if (orders.length === 0) {
    if (change === null) kind.list.change(cache, isSameAs(before), () => null);
    return 'successful';
  }
  // Only the step's own fields go back: the trader may have saved others meanwhile.
  const fields = Object.fromEntries(Object.keys(change ?? {}).map((key) => [key, before[key as keyof Rule]]));
  const takeBack = () => kind.list.change(cache, isSameAs(before), (rule) => ({ ...rule, ...fields }));
  const { noteTaken, answer } = before.mark.begin(name, takeBack);
  const tellAnswer = (isRefused: boolean) => {
    const isNews = answer(isRefused);
    const rest = name === 'entry' ? 'The rule waits to enter again' : 'Please check the positions';
    const notice = `${kind.titleOf(before)}: the orders of its ${name} were refused. ${rest}.`;
    if (isRefused && isNews) enqueueSnackbar(notice, { variant: 'error' });
  };
  const step = `${before.mark.id} ${name}`;
  const primary = cache.getQueryData(primaryBrokerKey);
  const send = (exitId?: string): Promise<FlowResult> => {
    const sending = sendAllOrNone(page, step, { orders, logContext, exitId });
    if (primary) void areTaken({ cache, primary }, step).then((isTaken) => isTaken && noteTaken());
    return sending;
  };
  if (orders.some((leg) => !leg.isExit)) {
    const answered = send();
    const ended = primary && areAllRejected({ cache, primary }, step);
    const result = await answered;
    tellAnswer(result === 'refused');
    // A broker may also take the orders, and reject them then.
    if (result !== 'refused') void ended?.then((isRejected) => isRejected && tellAnswer(true));
    return result;
  }
  // An exit is owed by each account until it is paid, or the trader has removed the rule.
  const isClosed = () => orders.every((leg) => isClosedAlready(cache, leg));
  const isEnd = name !== 'booking';
  const level = {
    at: 'rule',
    id: before.mark.id,
    isEnd,
    isRemoved: change === null,
    before: fields,
  } as const;
  const acting = actingRule(cache, level, (isRefused) => tellAnswer(isRefused && !isClosed()));
  const title = `the ${name} of ${kind.titleOf(before)}`;
  return exitByStoredLevel(cache, { name: title, level, rule: level.id }, acting, send);
};

/** A rule's leg may have netted with the trader's own position, or be closed already. */
const warnUnlessHeld = (title: string, missing: string[]): void => {
  if (missing.length === 0) return;
  const notice = `${title} closes less than it has opened of ${missing.join(', ')}. Please check the positions.`;
  enqueueSnackbar(notice, { variant: 'warning' });
};
