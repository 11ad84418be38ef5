import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { FlowResult, OrderLeg } from '../../../execution';
import { outcomeOfExit, strikeLimitRefusal } from '../../../execution/page';
import type { LogContext } from '../../../gateway';
import { primaryBrokerKey } from '../../../model';
import { generateId } from '../../generateId';
import { isToldByAnswers } from '../../ordersCounted';
import type { RuleList } from '../../ruleLists';
import type { RuleMark, StepName } from '../../ruleMark';
import type { SendLegs } from '../orderLegs';
import { areTaken, placeForRule } from '../ruleOrders';
import { haveRulesEnded } from '../rulesEnded';
import { isClosedAlready, legsNotHeld } from './legsNotHeld';

/** One thing that a pair, churning, calendar or ratio rule does. */
export interface RuleStep<Rule> {
  name: StepName;
  orders: OrderLeg[];
  /** Laid over the record; null removes the rule. */
  change: Partial<Rule> | null;
  logContext: LogContext;
}

export interface StepPage {
  cache: QueryClient;
  send: SendLegs;
}

export interface SteppingKind<Rule> {
  list: RuleList<Rule>;
  /** How notices name a rule. */
  titleOf: (rule: Rule) => string;
}

type Marked = { mark: RuleMark };

/** The placement core cuts an exit to what each account holds, and rounds the last one up. */
const withExitsMarked = <Rule>(step: RuleStep<Rule>): RuleStep<Rule> => {
  const { name, orders } = step;
  if (name === 'entry' || name === 'averaging') return step;
  const isWhole = name !== 'booking';
  return { ...step, orders: orders.map((leg) => ({ ...leg, isExit: true, isWhole })) };
};

/** Writes the rule as its steps leave it, and then hands their orders over, which are sized from the record. */
export const takeSteps = <Rule extends Marked>(
  page: StepPage,
  kind: SteppingKind<Rule>,
  rule: Rule,
  decided: RuleStep<Rule>[],
): Promise<FlowResult[]> => {
  const steps = decided.map(withExitsMarked);
  const records = [rule];
  for (const { change } of steps) records.push({ ...records.at(-1)!, ...change });
  const isOver = steps.some(({ change }) => change === null);
  kind.list.change(page.cache, isSameAs(rule), () => (isOver ? null : records.at(-1)!));

  const answers = steps.map((step, place) => sendStep(page, kind, records[place]!, step));
  const closing = steps.flatMap(({ orders }) => orders).filter(({ isExit }) => isExit);
  warnUnlessHeld(page.cache, kind.titleOf(rule), closing);
  return Promise.all(answers);
};

/** For an entry by hand: says so, and answers true, while the rule's last orders may still be refused. */
export const refuseIfWaiting = <Rule extends Marked>(kind: SteppingKind<Rule>, rule: Rule): boolean => {
  if (!rule.mark.isWaiting) return false;
  enqueueSnackbar(`${kind.titleOf(rule)}: its last orders are not answered yet.`, { variant: 'error' });
  return true;
};

export const isSameAs =
  ({ mark }: Marked) =>
  (other: Marked): boolean =>
    other.mark === mark;

/** Where the trader's strike limit refuses a leg, the others alone would be another trade. */
const sendAllOrNone = async ({ cache, send }: StepPage, step: string, batch: Parameters<SendLegs>[0]) => {
  const refusal = strikeLimitRefusal(cache, batch.orders);
  if (!refusal) return placeForRule({ cache, placeLegs: send }, step, batch);
  enqueueSnackbar(refusal, { variant: 'error' });
  return 'refused';
};

/** A rule's record stands for what the primary holds, whatever the family has closed. */
const isRefusedByPrimary = (cache: QueryClient, exitId: string): boolean => {
  const primary = cache.getQueryData(primaryBrokerKey);
  if (!primary || isToldByAnswers(cache)) return false;
  return Object.values(outcomeOfExit(cache, primary.id, exitId)).every((units) => units === 0);
};

const sendStep = async <Rule extends Marked>(
  page: StepPage,
  kind: SteppingKind<Rule>,
  before: Rule,
  { name, orders, change, logContext }: RuleStep<Rule>,
): Promise<FlowResult> => {
  if (orders.length === 0) return 'successful';
  // Only the step's own fields go back: the trader may have saved others meanwhile.
  const fields = Object.fromEntries(Object.keys(change ?? {}).map((key) => [key, before[key as keyof Rule]]));
  const sentAt = performance.now();
  const takeBack = () => {
    if (change) kind.list.change(page.cache, isSameAs(before), (rule) => ({ ...rule, ...fields }));
    // A stop loss is spent when it has closed something, and not before.
    else if (!haveRulesEnded(page.cache, sentAt)) kind.list.add(page.cache, before);
  };
  const { noteTaken, answer } = before.mark.begin(name, takeBack);
  const step = `${before.mark.id} ${name}`;
  const exitId = generateId();
  const isRepeated = before.mark.isTriedAgain(name);
  const context = { ...logContext, exitId, isRepeat: isRepeated };
  const sending = sendAllOrNone(page, step, { orders, logContext: context });
  const { cache } = page;
  const primary = cache.getQueryData(primaryBrokerKey);
  if (primary) void areTaken({ cache, primary }, step).then((isTaken) => isTaken && noteTaken());
  const result = await sending;
  const isExit = orders.every((leg) => leg.isExit);
  const hasFailed = result === 'refused' || (isExit && isRefusedByPrimary(cache, exitId));
  const isRefused = hasFailed && !(isExit && orders.every((leg) => isClosedAlready(cache, leg)));
  if (isRefused && !change) before.mark.postponeEnd(name);
  answer(isRefused);
  if (isRefused && !isRepeated) {
    const next = change ? 'Please check the positions.' : 'It is tried again as long as it is passed.';
    enqueueSnackbar(`${kind.titleOf(before)}: the orders of its ${name} were refused. ${next}`, {
      variant: 'error',
    });
  }
  return result;
};

/** A rule's leg may have netted with the trader's own position, or be closed already. */
const warnUnlessHeld = (cache: QueryClient, title: string, closing: OrderLeg[]): void => {
  const missing = legsNotHeld(cache, closing);
  if (missing.length === 0) return;
  const notice = `${title} closes less than it has opened of ${missing.join(', ')}. Please check the positions.`;
  enqueueSnackbar(notice, { variant: 'warning' });
};
