import {
  AUTO_DELTA_METHODS,
  type AutoDeltaRule,
  DELTA_CHECKS,
  readNumber,
  SHIFT_MODES,
  STRIKE_TYPES,
} from '../../rules';

const { SYNTHETIC, SPREAD, SHIFTING } = AUTO_DELTA_METHODS;
const { OFFSET, PREMIUM, STRIKE } = STRIKE_TYPES;

export const initialAutoDeltaRule: AutoDeltaRule = {
  checkMethod: DELTA_CHECKS.DELTA,
  fromDelta: '',
  toDelta: '',
  fromDeltaPE: '',
  toDeltaPE: '',
  method: AUTO_DELTA_METHODS.ADDITIONAL_SELL,
  strikeType: OFFSET,
  strike: 'ATM',
  premiumOne: '',
  premiumTwo: '',
  maxQty: '',
  shiftingMethod: SHIFT_MODES.RISKING_ON,
  shiftingStrike: '1',
  maxShiftStrike: 'ATM',
  maxCount: '20',
  hedgeFlag: false,
  upperBound: '',
  lowerBound: '',
};

const deltaFields = ['fromDelta', 'toDelta', 'fromDeltaPE', 'toDeltaPE'] as const;

export type DeltaErrors = Partial<Record<keyof AutoDeltaRule, string>>;

/** The sizes that the chosen method needs. Without them it would find no strike, or know no end. */
const sizeFields = ({ method, strikeType }: AutoDeltaRule) => {
  if (method === SPREAD) return ['premiumOne', 'premiumTwo', 'maxQty'] as const;
  return method !== SHIFTING && strikeType !== OFFSET ? (['strike'] as const) : [];
};

/** What is wrong with a rule, by field. If a field has two faults, the message of the later check counts. */
export const checkAutoDelta = (rule: AutoDeltaRule): DeltaErrors => {
  const errors: DeltaErrors = {};
  for (const name of deltaFields) {
    if (!rule[name].trim()) errors[name] = 'Required';
    else if (Number.isNaN(Number(rule[name]))) errors[name] = 'Must be a number';
  }
  for (const name of sizeFields(rule)) {
    const size = readNumber(rule[name]);
    if (size === undefined) errors[name] = 'Required';
    else if (Number.isNaN(size)) errors[name] = 'Must be a number';
    else if (size <= 0) errors[name] = 'Must be greater than 0';
  }
  const [from, fromPut] = [Number(rule.fromDelta), Number(rule.fromDeltaPE)];
  const isByDelta = rule.checkMethod === DELTA_CHECKS.DELTA;
  if (from < 0) errors.fromDelta = 'Cannot be negative';
  if (Number(rule.toDelta) > from) errors.toDelta = 'Must be < From CE';
  if (isByDelta && fromPut > 0) errors.fromDeltaPE = 'Cannot be positive';
  if (!isByDelta && fromPut < 0) errors.fromDeltaPE = 'Cannot be negative';
  if (isByDelta && Number(rule.toDeltaPE) < fromPut) errors.toDeltaPE = 'Must be > From PE';
  if (!(Number(rule.maxCount) > 0)) errors.maxCount = 'Must be greater than 0';
  return errors;
};

/** The values after a change. Another strike type begins with a strike of its own kind. */
export const withChange = (
  rule: AutoDeltaRule,
  change: Partial<AutoDeltaRule>,
  atmStrike: number,
): AutoDeltaRule => {
  // A synthetic position has no strike by premium.
  const losesPremium = change.method === SYNTHETIC && rule.strikeType === PREMIUM;
  const strikeType = losesPremium ? OFFSET : change.strikeType;
  const strike = strikeType && {
    strikeType,
    strike: { [OFFSET]: 'ATM', [PREMIUM]: '', [STRIKE]: String(atmStrike) }[strikeType],
  };
  return { ...rule, ...change, ...strike };
};

/** The values without a quantity and a strike price, which are wrong for another underlying. */
export const forNextUnderlying = (rule: AutoDeltaRule): AutoDeltaRule => ({
  ...rule,
  maxQty: '',
  strike: rule.strikeType === STRIKE ? '' : rule.strike,
});

/** The props of the form's lines. */
export interface DeltaFields {
  values: AutoDeltaRule;
  errors: DeltaErrors;
  isLocked: boolean;
  onChange: (change: Partial<AutoDeltaRule>) => void;
}

/** Answers the props that tie a field or a select to one of the values. */
export const bind = ({ values, errors, isLocked, onChange }: DeltaFields) => {
  const common = (name: keyof AutoDeltaRule) => ({
    value: String(values[name]),
    disabled: isLocked,
    error: name in errors,
  });
  const changeOf = (name: keyof AutoDeltaRule) => (value: string) => onChange({ [name]: value });
  return {
    text: (name: keyof AutoDeltaRule) => ({
      ...common(name),
      onEdit: changeOf(name),
    }),
    choice: (name: keyof AutoDeltaRule) => ({ ...common(name), onChoose: changeOf(name) }),
  };
};
