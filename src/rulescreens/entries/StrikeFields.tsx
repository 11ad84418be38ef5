import { type EntryStrikeType, STRIKE_TYPES, type StrikeChoice } from '../../rules';
import type { SelectedContract } from '../../rules/page';
import { ChoiceField } from '../fields/ChoiceField';
import { NumberField } from '../fields/NumberField';
import { OFFSET_LABELS, strikesAround } from '../fields/strikeChoices';

interface StrikeFieldsProps {
  row: StrikeChoice;
  contract: SelectedContract;
  onEdit: (change: Partial<StrikeChoice>) => void;
  disabled?: boolean;
}

const { OFFSET, PREMIUM, STRIKE } = STRIKE_TYPES;
const strikeTypeNames = { [OFFSET]: 'Range', [PREMIUM]: 'Premium', [STRIKE]: 'Strike' };

/** Chooses how strikes are named. Each way begins with strikes of its own kind. */
export const StrikeTypeField = (
  props: StrikeFieldsProps & { order: readonly EntryStrikeType[]; placeholder?: string },
) => {
  const { row, contract, onEdit, order, ...field } = props;
  const choose = (strikeType: EntryStrikeType) => {
    const strike = { [OFFSET]: 'ATM', [PREMIUM]: '100', [STRIKE]: String(contract.atmStrike) }[strikeType];
    onEdit({ strikeType, ceStrike: strike, peStrike: strike });
  };
  return (
    <ChoiceField
      {...field}
      name="Strike type"
      value={row.strikeType}
      choices={order.map((type) => [type, strikeTypeNames[type]] as const)}
      onChoose={choose}
      width={88}
    />
  );
};

/** What becomes of the strikes on another underlying: those by their price are wrong there. */
export const strikesElsewhere = ({ strikeType }: StrikeChoice): Partial<StrikeChoice> =>
  strikeType === STRIKE ? { ceStrike: 'None', peStrike: 'None' } : {};

const sides = [
  ['CE', 'ceStrike'],
  ['PE', 'peStrike'],
] as const;

export const StrikeFields = ({ row, contract, onEdit, ...field }: StrikeFieldsProps & { error?: boolean }) =>
  sides.map(([type, side]) => {
    const edit = (strike: string) => onEdit({ [side]: strike });
    if (row.strikeType === PREMIUM) {
      return (
        <NumberField
          key={type}
          {...field}
          label={`${type} Premium`}
          placeholder="0"
          value={row[side]}
          onEdit={edit}
          width={84}
        />
      );
    }
    const label = `${type} Strike`;
    const strikes =
      row.strikeType === STRIKE
        ? strikesAround(contract.atmStrike, contract.underlying)
        : OFFSET_LABELS[type];
    return (
      <ChoiceField
        key={type}
        {...field}
        label={label}
        placeholder={label}
        value={row[side]}
        choices={['None', ...strikes]}
        onChoose={edit}
        width={84}
      />
    );
  });
