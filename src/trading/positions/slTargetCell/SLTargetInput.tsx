import TrendingUp from '@mui/icons-material/TrendingUp';
import { styled } from '@mui/material/styles';
import type { ColDef } from 'ag-grid-community';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { getInstrumentDetails, InstrumentLotSize } from '../../../model';
import { useInstrumentStoreContext } from '../../../model/page';
import type { SlTargetKind } from '../../../orderupdates/page';
import { readQtyCode } from '../../../rules';
import { readable } from '../../../ui/page';
import type { PositionGridRow } from '../../records';
import { focusCell } from '../focusCell';
import { SelectAutocomplete, type SelectOptions } from '../SelectAutocomplete';
import { isPriceText } from './slTargetLevels';
import { useSlTarget } from './useSlTarget';

const IDLE_COMMIT_MS = 2500;

const fractions: SelectOptions<string> = {
  heading: 'Fraction',
  options: ['1', '9/10', '3/4', '1/2', '1/4', 'M'].map((value) => ({ value, text: value })),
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

/** The whole lots that the position has. */
const lotsUpTo = (size: number, lotSize: number): SelectOptions<string> => ({
  heading: 'Net Qty',
  options: Array.from({ length: lotSize ? Math.floor(size / lotSize) : 0 }, (_, place) => {
    const value = String((place + 1) * lotSize);
    return { value, text: value };
  }),
});

const Frame = styled('div')(({ theme: { palette } }) => ({
  display: 'flex',
  alignItems: 'center',
  width: '100%',
  height: 26,
  border: `1px solid ${palette.divider}`,
  borderRadius: 4,
  '&:focus-within': { borderColor: palette.primary.main },
  '& input': {
    flex: 1,
    width: 0,
    minWidth: 0,
    padding: '0 4px',
    border: 0,
    outline: 0,
    font: 'inherit',
    color: 'inherit',
    backgroundColor: 'transparent',
  },
  '&[data-set=true] input': { fontWeight: 700, color: readable.primary(palette.mode) },
  '& button': {
    display: 'flex',
    alignItems: 'center',
    padding: '0 0 0 3px',
    border: 0,
    font: 'inherit',
    fontSize: 12,
    color: palette.text.secondary,
    backgroundColor: 'transparent',
    cursor: 'pointer',
  },
  '& .select::after': { content: '"▾"', padding: '0 2px 0 1px' },
  '& svg': { fontSize: 14 },
  '& [aria-pressed=true]': { color: palette.success.main },
}));

interface SLTargetInputProps {
  data: PositionGridRow;
  /** The grid's column: "sl" or "target". */
  colDef: Pick<ColDef, 'field'>;
}

/** Sets at what price of the option a position is stopped or has earned enough, and what happens then. */
export const SLTargetInput = ({ data, colDef }: SLTargetInputProps) => {
  const kind = colDef.field as SlTargetKind;
  const { indexContractExpirations } = useInstrumentStoreContext();
  const slTarget = useSlTarget(kind, data);
  const { record, code } = slTarget;
  /** What is being typed; nothing while the field shows the record. */
  const [draft, setDraft] = useState<string>();
  const idle = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(idle.current), []);

  const name = kind === 'sl' ? 'SL' : 'Target';
  const { fraction, action } = readQtyCode(code);
  const level = Number.parseFloat(String(record?.value)) || 0;
  const text = draft ?? String(level);

  const end = () => {
    clearTimeout(idle.current);
    // At once: a field that loses the keyboard with a draft in it commits that.
    flushSync(() => setDraft(undefined));
  };
  const commitSlTargetInput = (typed: string): boolean => {
    end();
    if (Number(typed) !== 0) return slTarget.save(Number(typed));
    slTarget.clear();
    return true;
  };
  const edit = (typed: string) => {
    if (!isPriceText(typed)) return;
    setDraft(typed);
    clearTimeout(idle.current);
    idle.current = setTimeout(() => commitSlTargetInput(typed), IDLE_COMMIT_MS);
  };
  const onKeyDown = ({ key, currentTarget }: KeyboardEvent<HTMLInputElement>) => {
    if (key === 'Escape') {
      end();
      currentTarget.select();
    }
    if (key === 'Enter' && commitSlTargetInput(text)) {
      currentTarget.blur();
      focusCell(currentTarget);
    }
  };
  const quantities = () => {
    const expiry = data.tradingSymbol.split(' ')[1];
    const { LotSize } = getInstrumentDetails(indexContractExpirations, data.instrument, expiry);
    return [
      fractions,
      lotsUpTo(Math.abs(data.netQuantity), LotSize || InstrumentLotSize[data.instrument] || 0),
    ];
  };
  const trailingHint = record?.trailing ? 'Click to Enable Fixed SL' : 'Click to Enable SL Trailing';
  return (
    <Frame data-set={level !== 0}>
      <input
        aria-label={name}
        inputMode="decimal"
        placeholder="Type a number…"
        value={text}
        onChange={({ target }) => edit(target.value)}
        onFocus={({ target }) => target.select()}
        onKeyDown={onKeyDown}
        onBlur={() => draft !== undefined && commitSlTargetInput(draft)}
      />
      <SelectAutocomplete
        label={`${name} quantity`}
        value={fraction}
        text={fraction}
        groups={quantities}
        onChange={(word) => slTarget.changeSlTargetQtyCode({ fraction: word })}
      />
      <SelectAutocomplete
        label={`${name} action`}
        value={action}
        text={nameOf(action)}
        groups={() => actions}
        onChange={(word) => slTarget.changeSlTargetQtyCode({ action: word })}
      />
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
