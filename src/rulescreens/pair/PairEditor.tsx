import TextField from '@mui/material/TextField';
import type { PairRule } from '../../rules';
import { AddRuleButton, SwitchButton } from '../fields/buttons';
import { CheckField } from '../fields/CheckField';
import { ChoiceField } from '../fields/ChoiceField';
import { NumberField } from '../fields/NumberField';
import { RowText, RuleRow } from '../fields/RuleRow';
import { Difference } from './liveFigures';
import { PairLevels } from './PairLevels';
import { INDICES } from './pairDrafts';
import type { PairErrors } from './validatePairRule';

const NAME_LENGTH = 6;

const multipliers = [
  1,
  2,
  3,
  4,
  5,
  6,
  [0.5, '1/2'],
  [0.33, '1/3'],
  [0.25, '1/4'],
  [0.2, '1/5'],
  [0.166, '1/6'],
] as const;

const shares = [100, 75, 66, 50, 33, 25, 20, 15, 10, 5].map(
  (share) => [`A ${share}`, `Add ${share}%`] as const,
);

interface PairEditorProps {
  rule: PairRule;
  /** The stored rule, if the editor holds one from the list. */
  stored: PairRule | undefined;
  errors: PairErrors;
  onEdit: (change: Partial<PairRule>) => void;
  onAdd: () => void;
}

export const PairEditor = ({ rule, stored, errors, onEdit, onAdd }: PairEditorProps) => {
  const isEditing = stored !== undefined;
  return (
    <section aria-label="Pair rule">
      <RuleRow>
        <SwitchButton
          value={rule.predictedSymbol}
          between={INDICES}
          disabled={isEditing}
          onSwitch={(predictedSymbol) => onEdit({ predictedSymbol })}
        />
        <NumberField
          label="Pred. Price"
          value={rule.predictedAtm}
          error={errors.predictedAtm}
          disabled={isEditing}
          onEdit={(predictedAtm) => onEdit({ predictedAtm })}
          width={96}
        />
        <ChoiceField<number>
          label="Multiplier"
          value={rule.multiplier}
          choices={multipliers}
          error={errors.multiplier}
          disabled={isEditing}
          onChoose={(multiplier) => onEdit({ multiplier })}
          width={84}
        />
        <TextField
          size="small"
          label="Rule Name"
          autoComplete="off"
          value={rule.ruleName ?? ''}
          onChange={({ target }) => onEdit({ ruleName: target.value.slice(0, NAME_LENGTH) })}
          slotProps={{ inputLabel: { shrink: true } }}
          sx={{ width: 90 }}
        />
        <AddRuleButton onClick={onAdd} />
        <RowText>
          Diff.{' '}
          <b>
            <Difference rule={rule} unknown="NA" />
          </b>
        </RowText>
      </RuleRow>
      <RuleRow>
        <PairLevels
          rule={rule}
          order={['entryPrice', 'sl', 'target', 'average']}
          locked={stored?.isEntryDone ? ['entryPrice'] : []}
          errors={errors}
          onEdit={onEdit}
        />
        {Boolean(rule.average) && (
          <>
            <ChoiceField<string>
              name="Averaging quantity"
              value={rule.avgQty}
              choices={shares}
              onChoose={(avgQty) => onEdit({ avgQty })}
              width={108}
            />
            <CheckField
              label="Book Profit"
              checked={rule.bookProfit}
              onCheck={(bookProfit) => onEdit({ bookProfit })}
            />
          </>
        )}
      </RuleRow>
    </section>
  );
};
