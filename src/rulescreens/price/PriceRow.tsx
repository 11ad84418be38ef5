import { ExpiringInstrumentOptions, generateAtmOptionsCallPut, type PriceRuleRow } from '../../model';
import { PRICE_OPTIONS } from '../../rules';
import { PriceDiffLabel } from '../../rules/page';
import { AddButton, DeleteButton, RowButtons } from '../fields/buttons';
import { type Choice, ChoiceField } from '../fields/ChoiceField';
import { legChoices } from '../fields/legChoices';
import { NumberField } from '../fields/NumberField';
import { RowText, RuleRow } from '../fields/RuleRow';
import type { RowShorts } from './priceRows';

const { CHECK, ACTION, DIFFERENCE, RANGE_CHECK } = PRICE_OPTIONS;
const offsets = generateAtmOptionsCallPut(20, 'CE');

interface PriceRowProps {
  row: PriceRuleRow;
  shorts: RowShorts;
  /** Another row is a check, an action or a range check, and there may be only one of these. */
  isDifferenceOnly: boolean;
  onChange: (values: Partial<PriceRuleRow>) => void;
  onAdd: () => void;
  onDelete: () => void;
}

export const PriceRow = ({ row, shorts, isDifferenceOnly, onChange, onAdd, onDelete }: PriceRowProps) => {
  const type = row.selectedRollingOption;
  const choice = (name: keyof PriceRuleRow, width: number, choices: readonly Choice<string>[]) => ({
    width,
    choices,
    value: String(row[name] ?? ''),
    onChoose: (value: string) => onChange({ [name]: value }),
  });
  const text = (name: 'upperBound' | 'lowerBound' | 'difference') => ({
    value: row[name],
    onEdit: (value: string) => onChange({ [name]: value }),
  });
  const types: Choice<string>[] = [
    [CHECK, 'Check', isDifferenceOnly],
    [ACTION, 'Action', isDifferenceOnly],
    [DIFFERENCE, 'Difference'],
    [RANGE_CHECK, 'Range Check', isDifferenceOnly],
  ];
  return (
    <RuleRow role="group" aria-label={`Price rule ${row.id}`}>
      <ChoiceField
        name="Rule type"
        {...choice('selectedRollingOption', 116, types)}
        disabled={row.isDisabled}
      />
      {(type === CHECK || type === ACTION) && (
        <>
          <NumberField label="Call" {...text('upperBound')} />
          <NumberField label="Put" {...text('lowerBound')} />
        </>
      )}
      {type === RANGE_CHECK && (
        <>
          <ChoiceField name="From" placeholder="From" {...choice('from', 96, offsets)} />
          <ChoiceField name="To" placeholder="To" {...choice('to', 96, offsets)} />
        </>
      )}
      {type === DIFFERENCE && (
        <>
          <ChoiceField
            name="Underlying"
            {...choice('instrumentName', 112, ExpiringInstrumentOptions)}
            value={shorts.underlying}
          />
          <ChoiceField
            name="Call"
            placeholder="Call"
            {...choice('ceStrike', 100, legChoices(shorts.cePositions, 'CE'))}
          />
          <ChoiceField
            name="Put"
            placeholder="Put"
            {...choice('peStrike', 100, legChoices(shorts.pePositions, 'PE'))}
          />
          <ChoiceField
            name="Difference type"
            placeholder="Select Type"
            {...choice('diffType', 106, ['Net', 'Percentage'])}
          />
          <NumberField label="Difference" {...text('difference')} />
          <RowText>
            <PriceDiffLabel {...row} />
          </RowText>
        </>
      )}
      <RowButtons>
        <AddButton title="Add Rule" onClick={onAdd} />
        <DeleteButton title="Delete Rule" onClick={onDelete} />
      </RowButtons>
    </RuleRow>
  );
};
