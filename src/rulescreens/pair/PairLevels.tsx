import type { PairRule } from '../../rules';
import { NumberField } from '../fields/NumberField';
import type { PairErrors } from './validatePairRule';

const labels = { entryPrice: 'Entry', sl: 'SL', target: 'Target', average: 'Average' };

export type PairLevel = keyof typeof labels;

interface PairLevelsProps {
  rule: PairRule;
  order: readonly PairLevel[];
  locked: readonly PairLevel[];
  errors: PairErrors;
  onEdit: (change: Partial<Pick<PairRule, PairLevel>>) => void;
}

export const PairLevels = ({ rule, order, locked, errors, onEdit }: PairLevelsProps) =>
  order.map((level) => (
    <NumberField
      key={level}
      label={labels[level]}
      value={rule[level]}
      error={errors[level]}
      disabled={locked.includes(level)}
      onEdit={(text) => onEdit({ [level]: text })}
    />
  ));
