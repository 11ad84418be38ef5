import { enqueueSnackbar } from 'notistack';
import type { LogContext } from '../../../gateway';
import { now } from '../../../model';
import { type MultilegRule, STRIKE_TYPES } from '../../records';
import { useMultilegRules } from '../../ruleEntries';
import { multilegRules } from '../../ruleLists';
import { useAtmWatch } from '../atmLimits/atmPremium';
import { entriesInForce } from '../contractOfRule';
import type { SendLegs } from '../orderLegs';
import { isKnown } from '../selectedContract';
import { hasReachedEntry, multilegLegs } from './entryLegs';
import { type EntryPage, entryMarketOf, mayEnter, useEntryPage, watchedPrice } from './entryPage';
import { tellMissingLegs } from './entryStrikes';

const multilegEntries = {
  list: multilegRules,
  titleOf: ({ atmEntryPrice }: MultilegRule) => `Multi-leg entry at ${atmEntryPrice}`,
};

const sendAndTell = async (page: EntryPage, batch: Parameters<SendLegs>[0], notice: string) => {
  if ((await page.send(batch)) === 'successful') enqueueSnackbar(notice, { variant: 'success' });
};

export const runMultilegPass = (page: EntryPage): void => {
  const { cache } = page.contract;
  if (!isKnown(page.contract)) return;
  const straddle = watchedPrice(page, 'ATM');
  for (const rule of entriesInForce(cache, multilegEntries).filter((each) =>
    hasReachedEntry(each, straddle),
  )) {
    const orders = multilegLegs(entryMarketOf(page), rule);
    multilegRules.change(
      cache,
      ({ id }) => id === rule.id,
      () => null,
    );
    if (!mayEnter(page, multilegEntries.titleOf(rule), orders)) continue;
    const logContext: LogContext = {
      atmRuleData: rule,
      currentAtmPrice: straddle,
      orders,
      message: 'ATM multileg entry triggered order placed',
      executedAt: now(),
    };
    void sendAndTell(page, { orders, logContext }, 'ATM multileg entry triggered and order placed');
  }
};

export const useMultilegRuleExecution = (): void => {
  const page = useEntryPage();
  useMultilegRules();
  useAtmWatch(() => runMultilegPass(page));
};

/** Places the legs at once. A stored rule stays as it is. */
export const placeMultilegNow = async (page: EntryPage, row: MultilegRule): Promise<void> => {
  if (!isKnown(page.contract)) {
    const { straddleStrike } = row;
    const choice = { strikeType: STRIKE_TYPES.OFFSET, ceStrike: straddleStrike, peStrike: straddleStrike };
    return tellMissingLegs('Multi-leg entry', choice, { CE: 0, PE: 0 });
  }
  const message = 'Multi-Leg Order executed';
  const orders = multilegLegs(entryMarketOf(page), row);
  if (!mayEnter(page, 'Multi-leg entry', orders)) return;
  await sendAndTell(page, { orders, logContext: { orders: row, message, executedAt: now() } }, message);
};
