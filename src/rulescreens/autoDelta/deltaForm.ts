import { AUTO_DELTA_METHODS, type AutoDeltaRule } from '../../rules';

export const initialAutoDeltaRule: AutoDeltaRule = {
  checkMethod: '1',
  fromDelta: '',
  toDelta: '',
  fromDeltaPE: '',
  toDeltaPE: '',
  method: AUTO_DELTA_METHODS.ADDITIONAL_SELL,
  strikeType: '1',
  strike: 'ATM',
  premiumOne: '',
  premiumTwo: '',
  maxQty: '',
  shiftingMethod: '1',
  shiftingStrike: '1',
  maxShiftStrike: 'ATM',
  maxCount: '20',
  hedgeFlag: false,
  upperBound: '',
  lowerBound: '',
};

const deltaFields = ['fromDelta', 'toDelta', 'fromDeltaPE', 'toDeltaPE'] as const;

export type DeltaErrors = Partial<Record<(typeof deltaFields)[number] | 'maxCount', string>>;

/** Of two messages for one field the later holds. */
export const checkAutoDelta = (rule: AutoDeltaRule): DeltaErrors => {
  const errors: DeltaErrors = {};
  for (const name of deltaFields) {
    if (!rule[name].trim()) errors[name] = 'Required';
    else if (Number.isNaN(Number(rule[name]))) errors[name] = 'Must be a number';
  }
  const [from, fromPut] = [Number(rule.fromDelta), Number(rule.fromDeltaPE)];
  const isByDelta = rule.checkMethod === '1';
  if (from < 0) errors.fromDelta = 'Cannot be negative';
  if (Number(rule.toDelta) > from) errors.toDelta = 'Must be < From CE';
  if (isByDelta && fromPut > 0) errors.fromDeltaPE = 'Cannot be positive';
  if (!isByDelta && fromPut < 0) errors.fromDeltaPE = 'Cannot be negative';
  if (isByDelta && Number(rule.toDeltaPE) < fromPut) errors.toDeltaPE = 'Must be > From PE';
  if (!(Number(rule.maxCount) > 0)) errors.maxCount = 'Must be greater than 0';
  return errors;
};

/** The values with the change. Another strike type begins with a strike of its own kind. */
export const withChange = (
  rule: AutoDeltaRule,
  change: Partial<AutoDeltaRule>,
  atmStrike: number,
): AutoDeltaRule => {
  // A synthetic position has no strike by premium.
  const losesPremium = change.method === AUTO_DELTA_METHODS.SYNTHETIC && rule.strikeType === '2';
  const strikeType = losesPremium ? '1' : change.strikeType;
  const strike = strikeType && { strikeType, strike: { 1: 'ATM', 2: '', 3: String(atmStrike) }[strikeType] };
  return { ...rule, ...change, ...strike };
};

/** What the lines of the form take. */
export interface DeltaFields {
  values: AutoDeltaRule;
  errors: DeltaErrors;
  isLocked: boolean;
  onChange: (change: Partial<AutoDeltaRule>) => void;
}

/** What makes a field or a select stand for one of the values. */
export const bind = ({ values, isLocked, onChange }: DeltaFields) => {
  const common = (name: keyof AutoDeltaRule) => ({ value: String(values[name]), disabled: isLocked });
  const changeOf = (name: keyof AutoDeltaRule) => (value: string) => onChange({ [name]: value });
  return {
    text: (name: keyof AutoDeltaRule) => ({ ...common(name), onEdit: changeOf(name) }),
    choice: (name: keyof AutoDeltaRule) => ({ ...common(name), onChoose: changeOf(name) }),
  };
};
