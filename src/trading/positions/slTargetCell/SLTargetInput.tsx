import TrendingUp from '@mui/icons-material/TrendingUp';
import type { ColDef } from 'ag-grid-community';
import type { SlTargetKind } from '../../../orderupdates/page';
import { readQtyCode } from '../../../rules';
import type { PositionGridRow } from '../../records';
import { SelectAutocomplete, type SelectOptions } from '../SelectAutocomplete';
import { Frame, SHARES, useLevelInput, useWholeLots } from './levelCell';
import { useSlTarget } from './useSlTarget';

const fractions: SelectOptions<string> = {
  heading: 'Fraction',
  options: SHARES.map((value) => ({ value, text: value })),
};

const actions: SelectOptions<string>[] = [
  {
    options: [
      { value: 'E', text: 'Exit' },
      { value: 'A', text: 'Add' },
    ],
  },
  {
    heading: 'Move',
    options: [
      { value: 'Away1', text: 'Away' },
      { value: 'Close1', text: 'Close' },
      { value: 'Away2', text: 'Away2' },
      { value: 'Close2', text: 'Close2' },
      { value: 'Away3', text: 'Away3' },
      { value: 'Close3', text: 'Close3' },
    ],
  },
];

const nameOf = (action: string): string =>
  actions.flatMap(({ options }) => options).find(({ value }) => value === action)?.text ?? action;

interface SLTargetInputProps {
  data: PositionGridRow;
  /** The grid's column: "sl" or "target". */
  colDef: Pick<ColDef, 'field'>;
}

/** Sets at what price of the option a position is stopped or has earned enough, and what happens then. */
export const SLTargetInput = ({ data, colDef }: SLTargetInputProps) => {
  const kind = colDef.field as SlTargetKind;
  const slTarget = useSlTarget(kind, data);
  const { record, code } = slTarget;
  const wholeLots = useWholeLots(data);

  const name = kind === 'sl' ? 'SL' : 'Target';
  const { fraction, action } = readQtyCode(code);
  const level = Number.parseFloat(String(record?.value)) || 0;
  const input = useLevelInput(level, (typed) => {
    if (typed !== 0) return slTarget.save(typed);
    slTarget.clear();
    return true;
  });

  const trailingHint = record?.trailing ? 'Click to Enable Fixed SL' : 'Click to Enable SL Trailing';
  return (
    <Frame data-set={level !== 0}>
      <input aria-label={name} {...input} />
      <span className="choices">
        <SelectAutocomplete
          label={`${name} quantity`}
          value={fraction}
          text={fraction}
          groups={() => [fractions, { heading: 'Net Qty', options: wholeLots() }]}
          onChange={(word) => slTarget.changeSlTargetQtyCode({ fraction: word })}
        />
        <SelectAutocomplete
          label={`${name} action`}
          value={action}
          text={nameOf(action)}
          groups={() => actions}
          onChange={(word) => slTarget.changeSlTargetQtyCode({ action: word })}
        />
      </span>
      {kind === 'sl' && level !== 0 && (
        <button
          type="button"
          tabIndex={-1}
          title={trailingHint}
          aria-label={trailingHint}
          aria-pressed={record?.trailing === true}
          onClick={slTarget.toggleSlTrailing}
        >
          <TrendingUp />
        </button>
      )}
    </Frame>
  );
};
