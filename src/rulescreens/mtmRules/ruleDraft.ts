import { type BrokerAccount, indianCurrencyFormatter } from '../../model';
import type { MtmMultiplierRule } from '../../rules';
import { percentOf, signedPercent, signedRupees, toOptionalNumber } from '../../rules/page';

/** A rule while it is filled in. */
export interface MtmRuleDraft extends MtmMultiplierRule {
  /** Whether the user has typed the multiplier. Until then it is that of the chosen account. */
  isMultiplierTyped?: boolean;
}
type Rule = MtmMultiplierRule;

export const initialMtmMultiplierRule: Rule = {
  id: '1',
  primaryMargin: '',
  reachType: 'PERCENT',
  reachPercentage: '',
  targetMtm: '',
  reachValue: '',
  secondaryBrokerId: '',
  secondaryBrokerName: '',
  actionType: 'SET_MULTIPLIER',
  secondaryMultiplier: '',
  customNifty: false,
  niftyMultiplier: '',
  customSensex: false,
  sensexMultiplier: '',
  isDisabled: false,
};

/** Where a rule and an account keep the multiplier of an index. */
export const indexFields = {
  Nifty: { flag: 'customNifty', field: 'niftyMultiplier', ofAccount: 'nifty_multiplier' },
  Sensex: { flag: 'customSensex', field: 'sensexMultiplier', ofAccount: 'sensex_multiplier' },
} as const;

export type IndexName = keyof typeof indexFields;
export const INDEX_NAMES = Object.keys(indexFields) as IndexName[];

export const secondaryLabel = (account: BrokerAccount): string =>
  account.interactiveUserId ||
  account.marketUserId ||
  account.client_code ||
  account.brokerName ||
  `Broker #${account.id}`;

const isEmpty = (value: unknown): boolean => value === '' || value === null || value === undefined;

export const withAccount = (row: MtmRuleDraft, account: BrokerAccount): MtmRuleDraft => ({
  ...row,
  secondaryBrokerId: account.id,
  secondaryBrokerName: secondaryLabel(account),
  secondaryMultiplier: (row.isMultiplierTyped && row.secondaryMultiplier) || String(account.multiplier ?? ''),
  customNifty: !isEmpty(account.nifty_multiplier),
  niftyMultiplier: account.nifty_multiplier ?? '',
  customSensex: !isEmpty(account.sensex_multiplier),
  sensexMultiplier: account.sensex_multiplier ?? '',
});

export const withCustom = (row: Rule, index: IndexName, isOn: boolean, account?: BrokerAccount): Rule => {
  const { flag, field, ofAccount } = indexFields[index];
  const value = isEmpty(row[field]) ? (account?.[ofAccount] ?? row.secondaryMultiplier) : row[field];
  return { ...row, [flag]: isOn, [field]: isOn ? value : '' };
};

export const withReach = (row: Rule, text: string): Rule => ({
  ...row,
  reachPercentage: text,
  reachValue: text,
  ...(row.reachType === 'MTM' && { targetMtm: text }),
});

/** The level as its field shows it: rupees or percent, by the rule's type. */
export const reachText = (rule: Rule): string | number =>
  (rule.reachType === 'MTM' && !isEmpty(rule.targetMtm) ? rule.targetMtm : rule.reachPercentage) ?? '';

const levelOf = (rule: Rule): number => Number(reachText(rule));

const rupeeLevelFault = (row: Rule, mtm: number): string | undefined => {
  if (String(reachText(row)).trim() === '') return 'Reach MTM (₹) is required.';
  if (Number.isNaN(levelOf(row))) return 'Reach MTM must be a valid number.';
  if (Math.abs(levelOf(row) - mtm) >= 1) return undefined;
  return `Reach MTM cannot be equal to current MTM (${indianCurrencyFormatter(mtm)}). It must be strictly above or below.`;
};

const percentLevelFault = (row: Rule, mtm: number): string | undefined => {
  const margin = Number(row.primaryMargin);
  if (!(margin > 0)) return 'Primary Margin is required and must be greater than 0 for % Reach.';
  const level = toOptionalNumber(row.reachPercentage);
  if (level === undefined) return 'Primary MTM Reach % is required.';
  const percent = percentOf(mtm, margin);
  if (Math.abs(level - percent) >= 0.005 && level.toFixed(2) !== percent.toFixed(2)) return undefined;
  return `Reach % cannot be equal to current MTM % (${signedPercent(percent)}). It must be strictly above or below.`;
};

const actionFault = (row: Rule): string | undefined => {
  if (!row.secondaryBrokerId) return 'Secondary account selection is required.';
  if (row.actionType === 'EXIT_ALL') return undefined;
  if (!(Number(row.secondaryMultiplier) > 0))
    return 'Secondary Multiplier is required and must be greater than 0.';
  const index = INDEX_NAMES.find((name) => {
    const { flag, field } = indexFields[name];
    return row[flag] && !(Number(row[field]) > 0);
  });
  return index && `Custom ${index} Multiplier must be greater than 0.`;
};

const identityOf = (rule: Rule): string =>
  [
    Number(rule.secondaryBrokerId),
    rule.actionType ?? 'SET_MULTIPLIER',
    rule.reachType === 'MTM',
    levelOf(rule),
  ].join();

const duplicateFault = (row: Rule, stored: readonly Rule[]): string | undefined => {
  if (!stored.some((rule) => identityOf(rule) === identityOf(row))) return undefined;
  const target = row.reachType === 'MTM' ? indianCurrencyFormatter(levelOf(row)) : `${levelOf(row)}%`;
  return `An active rule with Reach target of ${target} and this action already exists.`;
};

/** The first thing that is wrong with the row at the primary's present MTM; nothing when it can be stored. */
export const validateMultiplierRule = (row: Rule, stored: readonly Rule[], mtm: number): string | undefined =>
  (row.reachType === 'MTM' ? rupeeLevelFault : percentLevelFault)(row, mtm) ??
  actionFault(row) ??
  duplicateFault(row, stored);

/** The rule as it is stored. Whether it fires above or below its level is fixed here, by where the MTM stands now. */
export const ruleToStore = ({ isMultiplierTyped: _, ...row }: MtmRuleDraft, mtm: number): Rule => {
  const isRupees = row.reachType === 'MTM';
  const margin = Number(row.primaryMargin) || 0;
  const percent = percentOf(mtm, margin);
  const level = levelOf(row);
  return {
    ...row,
    reachPercentage: level,
    reachValue: level,
    targetMtm: isRupees ? level : (level / 100) * margin,
    direction: level > (isRupees ? mtm : percent) ? 'ABOVE' : 'BELOW',
    initialMtm: mtm,
    initialMtmPercentage: Number(percent.toFixed(2)),
    secondaryMultiplier: row.actionType === 'EXIT_ALL' ? '' : row.secondaryMultiplier,
    niftyMultiplier: row.customNifty ? (toOptionalNumber(row.niftyMultiplier) ?? null) : null,
    sensexMultiplier: row.customSensex ? (toOptionalNumber(row.sensexMultiplier) ?? null) : null,
    isDisabled: true,
  };
};

export const cloneOf = (rule: Rule): MtmRuleDraft => {
  const {
    direction: _side,
    initialMtm: _mtm,
    initialMtmPercentage: _percent,
    isApplied: _done,
    ...fields
  } = rule;
  return { ...initialMtmMultiplierRule, ...fields, isMultiplierTyped: true, isDisabled: false };
};

export const reachTooltip = (rule: Rule, margin: number): string => {
  const level = levelOf(rule);
  const isRupees = rule.reachType === 'MTM';
  if (rule.isDisabled) {
    const target = isRupees ? signedRupees(level) : `${level >= 0 ? '+' : ''}${level}%`;
    const side = rule.direction ? ` (${rule.direction === 'ABOVE' ? 'Above' : 'Below'})` : '';
    return `Rule triggers when Primary MTM reaches ${target}${side}`;
  }
  if (isRupees) return 'Enter target MTM in ₹ (must be strictly above or below current MTM)';
  return margin > 0 && !Number.isNaN(level)
    ? `Target MTM: ${signedRupees((level / 100) * margin)}`
    : 'Enter target reach percentage (must be strictly above or below current %)';
};

export const multipliersTooltip = (rule: Rule): string => {
  if (rule.actionType === 'EXIT_ALL') return 'Not applicable for Exit all and Disable action';
  const custom = INDEX_NAMES.filter((name) => rule[indexFields[name].flag]).map(
    (name) => `${name} (${rule[indexFields[name].field] || 'Base'})`,
  );
  return custom.length > 0
    ? `Custom Multipliers: ${custom.join(', ')}`
    : 'Configure Nifty & Sensex Multipliers';
};
