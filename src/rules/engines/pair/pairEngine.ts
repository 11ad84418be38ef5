import { enqueueSnackbar } from 'notistack';
import type { PairRule } from '../../records';
import { usePairRules } from '../../ruleEntries';
import { pairRules } from '../../ruleLists';
import type { StepName } from '../../ruleMark';
import { endExpired } from '../contractOfRule';
import { findAndPrice, type LegsPage, useLegsPage } from '../steps/legsPage';
import { type RuleStep, refuseIfWaiting, type SteppingKind, takeSteps } from '../steps/ruleSteps';
import { readStepMarket } from '../steps/stepMarket';
import { watchMissingPrice } from '../steps/watchMissingPrice';
import { tellIfTaken } from '../tellTraded';
import { useMarketPass } from '../useMarketPass';
import { computePairDiffValue, decidePairStep, pairEntry } from './pairSteps';

const legsOf = ({ activePositions }: PairRule) => activePositions.map(({ tradingSymbol }) => tradingSymbol);

const pair: SteppingKind<PairRule> = {
  list: pairRules,
  titleOf: ({ ruleName, predictedSymbol, predictedAtm }) =>
    `Pair rule ${ruleName || `${predictedSymbol} ${predictedAtm}`}`,
  // The straddles of the next contracts have other prices, by which the rule would trade at once.
  contractsOf: (rule) => rule.contracts ?? legsOf(rule),
  legsOf,
};

const notices: Record<StepName, string> = {
  entry: 'Pair entry triggered.',
  averaging: 'Pair averaging triggered.',
  booking: 'Pair booking triggered.',
  'stop loss': 'Pair SL triggered.',
  target: 'Pair Target triggered.',
};

const takeStep = (page: LegsPage, rule: PairRule, step: RuleStep<PairRule>) => {
  const answers = takeSteps(page, pair, rule, [step]);
  if (step.name === 'entry')
    void findAndPrice(
      page,
      step.orders.map(({ tradingSymbol }) => tradingSymbol),
    );
  return answers;
};

export const runPairPass = (page: LegsPage): void => {
  endExpired(page.cache, pair);
  const market = readStepMarket(page.cache);
  const unpriced = ['NIFTY', 'SENSEX'].find((index) => !market.atmValues[index]?.atmValue);
  for (const rule of pairRules.read(page.cache)) {
    watchMissingPrice(pair, rule, unpriced && `the ATM straddle of ${unpriced}`);
    const step = decidePairStep(rule, market);
    if (!step) continue;
    const answer = takeStep(page, rule, step).then(([result]) => result);
    if (step.orders.length > 0) void tellIfTaken(notices[step.name], answer);
  }
};

export const usePairRuleExecution = (): void => {
  const page = useLegsPage();
  usePairRules();
  useMarketPass('Error in the pair rules:', () => runPairPass(page));
};

/** Enters a waiting rule at the present difference, whatever its entry price. */
export const placePairEntryOrders = async (page: LegsPage, rule: PairRule): Promise<void> => {
  if (refuseIfWaiting(pair, rule)) return;
  const market = readStepMarket(page.cache);
  const entryPrice = computePairDiffValue(rule, market.atmValues);
  const entry = pairEntry(rule, market, entryPrice);
  if (!entry) {
    const notice = `${pair.titleOf(rule)}: the strikes of its legs are not known yet. Please wait for data.`;
    enqueueSnackbar(notice, { variant: 'error' });
    return;
  }
  const [result] = await takeStep(page, rule, {
    ...entry,
    change: { ...entry.change, entryPrice },
    logContext: { ...entry.logContext, NiftyAtm: market.atmValues.NIFTY, SensexAtm: market.atmValues.SENSEX },
  });
  if (result === 'successful') enqueueSnackbar('Pair entry triggered order placed.', { variant: 'success' });
};
