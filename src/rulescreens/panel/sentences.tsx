import type { ReactNode } from 'react';
import { type BrokerAccount, indianCurrencyFormatter, isValidValue } from '../../model';
import {
  type AtmEntryRule,
  type AtmSlTargetRecord,
  type AutoDeltaRule,
  DELTA_CHECKS,
  type MtmMultiplierRule,
  type MtmSlTargetRecord,
  type MultilegRule,
  ROLLING_OPTIONS,
  type RollingRule,
  type RuleDescription,
  STRIKE_TYPES,
  type TimeBasedEntryRule,
} from '../../rules';
import { describeBand, priceTypeOf } from '../../rules/page';
import { fractions } from '../mtmCard/mtmLimits';

/** All that "Active Rules" tells of. */
export interface ActiveRecords {
  descriptions: readonly RuleDescription[];
  atmEntries: readonly AtmEntryRule[];
  multilegs: readonly MultilegRule[];
  rolling: readonly RollingRule[];
  autoDelta?: AutoDeltaRule | null;
  mtmSl?: MtmSlTargetRecord | null;
  mtmTarget?: MtmSlTargetRecord | null;
  atmSl?: AtmSlTargetRecord | null;
  atmTarget?: AtmSlTargetRecord | null;
  timeEntries: readonly TimeBasedEntryRule[];
  mtmMultipliers: readonly MtmMultiplierRule[];
  accounts: readonly BrokerAccount[];
  underlying: string;
}

const words = (...pieces: unknown[]): string => pieces.filter((piece) => piece || piece === 0).join(' ');

const moveOf = ({ atmAmount, atmEntryPrice }: AtmEntryRule | MultilegRule) =>
  atmAmount >= Number(atmEntryPrice) ? 'goes below' : 'reaches';

const isByPremium = ({ strikeType }: AtmEntryRule | TimeBasedEntryRule) =>
  strikeType === STRIKE_TYPES.PREMIUM;

const atmEntry = (rule: AtmEntryRule) => {
  const price = { SPOT: 'Spot Price', SYNT_FUT: 'Synthetic Futures Price', ATM: '' }[rule.entryType];
  const legs = Object.entries({ CE: rule.ceStrike, PE: rule.peStrike })
    .filter(([, strike]) => strike && strike !== 'None')
    .map((leg) => leg.join(' '));
  return words(
    `When the ${price || 'ATM Price'} ${moveOf(rule)}`,
    isByPremium(rule) && 'than',
    `${rule.atmEntryPrice}, ${rule.orderSide} order will be placed for`,
    isByPremium(rule) && 'premium less then',
    legs.join(' and '),
    `with a quantity of ${rule.quantity}`,
    rule.hedgeFlag && 'with a hedge',
  );
};

const multileg = (rule: MultilegRule) =>
  `When the ATM ${moveOf(rule)} ${rule.atmEntryPrice}, ${rule.orderSide} order will be placed for ${rule.straddleStrike} with ${rule.strikeNumber} strike and a quantity of ${rule.quantity}`;

const rolling = (rule: RollingRule) =>
  words('Your', rule.derivativeType, rule.instrumentName, 'positions', describeBand(rule));

/** One sentence for an underlying's two bands, with the bounds that the price reaches first. */
const halfInterval = (rules: RollingRule[]) => {
  const upper = rules.reduce((best, rule) => (rule.upperBound < best.upperBound ? rule : best));
  const lower = rules.reduce((best, rule) => (rule.lowerBound > best.lowerBound ? rule : best));
  const text = words(
    `Your S 1/2 ${upper.instrumentName} positions: if the ${priceTypeOf(rules[0]!)} price goes above`,
    upper.upperBound,
    upper.derivativeType,
    'position moved close and goes below',
    lower.lowerBound,
    lower.derivativeType,
    'position will move away',
  );
  return (
    <>
      {text} <strong>Shifts:</strong> {rules.reduce((sum, rule) => sum + (rule.triggerCount ?? 0), 0)}
    </>
  );
};

const halfIntervals = (rules: readonly RollingRule[]) => {
  const halves = rules.filter(
    ({ selectedRollingOption }) => selectedRollingOption === ROLLING_OPTIONS.HALF_INTERVAL,
  );
  return [...new Set(halves.map(({ instrumentName }) => instrumentName))].map((underlying) =>
    halfInterval(halves.filter(({ instrumentName }) => instrumentName === underlying)),
  );
};

const autoDelta = (rule: AutoDeltaRule) => {
  const { fromDelta, toDelta, fromDeltaPE, toDeltaPE, checkMethod } = rule;
  if (![fromDelta, toDelta, fromDeltaPE, toDeltaPE].every(Boolean)) return undefined;
  const trigger =
    checkMethod === DELTA_CHECKS.DELTA ? (
      `Your positions will move for CE from ${fromDelta} Delta → ${toDelta} Delta and for PE from ${fromDeltaPE} Delta → ${toDeltaPE} Delta`
    ) : (
      <>
        Auto adjustment triggers if the {checkMethod === DELTA_CHECKS.SPOT ? 'Spot' : 'Synthetic'} price
        crosses above <strong>{rule.upperBound}</strong> or below <strong>{rule.lowerBound}</strong>
        {`. CE → ${toDelta} delta, PE → ${toDeltaPE} delta.`}
      </>
    );
  return (
    <>
      {trigger}
      <br />
      <strong>Shifts:</strong> {rule.currentCount ?? 0}/{rule.maxCount}
    </>
  );
};

const fractionText = (share: string | undefined) => fractions.find(([each]) => each === share)?.[1];

const mtmQtyLabel = (code: string): string => {
  const [share, letter] = code.split(' ');
  const fraction = fractionText(share);
  if (fraction && (!letter || letter === 'A')) return `${letter ? 'Add' : 'Exit'} ${fraction}`;
  return { '1 B': 'Buy positions', '1 S': 'Sell positions', '1 L': 'Loss positions' }[code] ?? code;
};

const atmQtyLabel = (code: string, underlying: string): string => {
  const [word = '', share] = code.split(' ');
  const action = { E: 'Exit', A: 'Add', IE: `Exit ${underlying}` }[word];
  const fraction = fractionText(share);
  return action && fraction ? `${action} (${fraction})` : 'Exit (1)';
};

const limit = (
  opening: string,
  record: MtmSlTargetRecord | AtmSlTargetRecord | null | undefined,
  labelOf: (code: string) => string,
) => {
  if (!record?.value) return undefined;
  const which = record.qty ? `all position's ${labelOf(record.qty)} qty` : 'all positions';
  return `${opening} ${record.value}, ${which} will get execute.`;
};

const timeEntry = (rule: TimeBasedEntryRule) => {
  const legs = isByPremium(rule)
    ? `, premium less then ${rule.ceStrike} CE and premium less then ${rule.peStrike} PE`
    : ` ${rule.ceStrike} CE and ${rule.peStrike} PE`;
  return `At ${rule.time} ${rule.orderSide} order with quantity of ${rule.qty} will be placed for${legs}`;
};

const reachOf = ({ reachType, targetMtm, reachValue, reachPercentage }: MtmMultiplierRule): string => {
  const sign = (value: unknown) => (Number(value) > 0 ? '+' : '');
  if (reachType !== 'MTM') return `${sign(reachPercentage || reachValue)}${reachPercentage}%`;
  const amount = [targetMtm, reachValue, reachPercentage].find((value) => (value ?? '') !== '');
  return sign(amount) + indianCurrencyFormatter(amount);
};

const mtmMultiplier = (rule: MtmMultiplierRule, accounts: readonly BrokerAccount[]) => {
  const account = accounts.find(({ id }) => id === Number(rule.secondaryBrokerId));
  const name =
    account?.interactiveUserId ||
    account?.marketUserId ||
    account?.brokerName ||
    `Account #${rule.secondaryBrokerId}`;
  const custom = (letter: string, isCustom: boolean, value: unknown) =>
    isCustom && (value ?? '') !== '' ? ` / ${letter}: ${value}` : '';
  const multipliers =
    rule.secondaryMultiplier +
    custom('N', rule.customNifty, rule.niftyMultiplier) +
    custom('S', rule.customSensex, rule.sensexMultiplier);
  const action = {
    EXIT_ALL: `exit all positions and disable ${name}`,
    ENABLE_AND_SET_MULTIPLIER: `enable ${name} & set multiplier to ${multipliers}`,
    SET_MULTIPLIER: `set ${name} multiplier to ${multipliers}`,
  }[rule.actionType ?? 'SET_MULTIPLIER'];
  const direction = rule.direction ? ` (${rule.direction === 'ABOVE' ? 'above' : 'below'})` : '';
  return (
    <>
      If Primary MTM reaches <strong>{reachOf(rule)}</strong>
      {direction}, {action}
    </>
  );
};

/** One sentence for each armed rule: first those built here, the last of them in front, then the stored ones. */
export const sentencesOf = (records: ActiveRecords): ReactNode[] => {
  const atmLabel = (code: string) => atmQtyLabel(code, records.underlying);
  const built = [
    ...records.atmEntries.filter(({ atmEntryPrice }) => atmEntryPrice).map(atmEntry),
    ...records.multilegs.filter(({ atmEntryPrice }) => atmEntryPrice).map(multileg),
    ...records.rolling
      .filter((rule) => rule.instrumentName && rule.selectedRollingOption !== ROLLING_OPTIONS.HALF_INTERVAL)
      .map(rolling),
    ...halfIntervals(records.rolling),
    records.autoDelta && autoDelta(records.autoDelta),
    isValidValue(records.mtmSl?.value) && limit('If MTM goes below', records.mtmSl, mtmQtyLabel),
    isValidValue(records.mtmTarget?.value) && limit('If MTM reaches', records.mtmTarget, mtmQtyLabel),
    limit('If ATM reaches', records.atmSl, atmLabel),
    limit('If goes below', records.atmTarget, atmLabel),
    ...records.timeEntries.filter(({ isApplied }) => !isApplied).map(timeEntry),
    ...records.mtmMultipliers.map((rule) => mtmMultiplier(rule, records.accounts)),
  ];
  return [...built.filter(Boolean).reverse(), ...records.descriptions.map(({ desc }) => desc)];
};
