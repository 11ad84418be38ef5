import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import type { FlowResult, OrderLeg } from '../../../execution';
import { quantityOnItsWay } from '../../../execution/page';
import type { LogContext } from '../../../gateway';
import { positionsStoryKey, primaryBrokerKey, setting, userSettingsKey } from '../../../model';
import type { RuleList } from '../../ruleLists';
import type { RuleMark, StepName } from '../../ruleMark';
import { opposite, type SendLegs } from '../orderLegs';
import { legsNotHeld } from './legsNotHeld';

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

const isClosing = (step: StepName): boolean => step !== 'entry' && step !== 'averaging';

/**
 * Writes the rule as its steps leave it, and then hands their orders over. They are sized from the record. Those that
 * close are exits, so the placement core cuts them to what each account holds.
 */
export const takeSteps = <Rule extends Marked>(
  page: StepPage,
  kind: SteppingKind<Rule>,
  rule: Rule,
  steps: RuleStep<Rule>[],
): Promise<FlowResult[]> => {
  const records = [rule];
  for (const { change } of steps) records.push({ ...records.at(-1)!, ...change });
  const isOver = steps.some(({ change }) => change === null);
  kind.list.change(page.cache, isSameAs(rule), () => (isOver ? null : records.at(-1)!));

  const answers = steps.map((step, place) => sendStep(page, kind, records[place]!, step));
  const closing = steps.flatMap(({ name, orders }) => (isClosing(name) ? orders : []));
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

const sendStep = async <Rule extends Marked>(
  { cache, send }: StepPage,
  kind: SteppingKind<Rule>,
  before: Rule,
  { name, orders, change, logContext }: RuleStep<Rule>,
): Promise<FlowResult> => {
  if (orders.length === 0) return 'successful';
  // Only the step's own fields go back: the trader may have saved others meanwhile.
  const fields = Object.fromEntries(Object.keys(change ?? {}).map((key) => [key, before[key as keyof Rule]]));
  const takeBack = () => kind.list.change(cache, isSameAs(before), (rule) => ({ ...rule, ...fields }));
  const answer = before.mark.begin(name, takeBack);
  const isExit = isClosing(name);
  // Legs that something else has closed give no order, and that is no refusal.
  const isGone = isExit && orders.every((leg) => isClosedAlready(cache, leg));
  const result = await send({
    orders: isExit ? orders.map((leg) => ({ ...leg, isExit })) : orders,
    logContext,
  });
  const isRefused = result === 'refused' && !isGone;
  answer(isRefused);
  if (isRefused) {
    const notice = `${kind.titleOf(before)}: the orders of its ${name} were refused. Please check the positions.`;
    enqueueSnackbar(notice, { variant: 'error' });
  }
  return result;
};

/** Nothing is known of the primary's positions while they are not loaded, or while it takes no orders. */
const primaryPositions = (cache: QueryClient) => {
  const primary = cache.getQueryData(primaryBrokerKey);
  const story = primary && cache.getQueryData(positionsStoryKey(primary.id));
  const isKnown = story && !setting(cache.getQueryData(userSettingsKey), 'disable_primary');
  return isKnown ? { id: primary.id, rows: story.data } : undefined;
};

const isClosedAlready = (cache: QueryClient, { tradingSymbol, action }: OrderLeg): boolean => {
  const { id, rows } = primaryPositions(cache) ?? {};
  if (id === undefined || quantityOnItsWay(cache, id, tradingSymbol, opposite(action)) > 0) return false;
  const held = rows?.find((row) => row.tradingSymbol === tradingSymbol)?.netQuantity ?? 0;
  return action === 'BUY' ? held >= 0 : held <= 0;
};

const warnUnlessHeld = (cache: QueryClient, title: string, closing: OrderLeg[]): void => {
  const positions = primaryPositions(cache);
  const missing = positions ? legsNotHeld(closing, positions.rows) : [];
  if (missing.length === 0) return;
  const notice = `${title} closes only what is held of ${missing.join(', ')}. Please check the positions.`;
  enqueueSnackbar(notice, { variant: 'warning' });
};
