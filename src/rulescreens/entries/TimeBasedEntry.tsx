import { useState } from 'react';
import { clockText, findNearestMultiple, now } from '../../model';
import { useWhenChanged } from '../../model/page';
import { STRIKE_TYPES, type TimeBasedEntryRule } from '../../rules';
import {
  deleteTimeEntryRule,
  dropAppliedTimeRules,
  handleTimeBasedEnterNow,
  type SelectedContract,
  timeBasedEntryRules,
  useEntryPage,
  useTimeRule,
} from '../../rules/page';
import { TimeField } from '../../ui/page';
import { AddButton, DeleteButton, PlaceNowButton, RowButtons, SIDES, SwitchButton } from '../fields/buttons';
import { LotsField, useLotRounding } from '../fields/LotsField';
import { FormError, RuleRow, RuleRows } from '../fields/RuleRow';
import { validateTimeEntryRow } from './entryChecks';
import { StrikeFields, StrikeTypeField, strikesElsewhere } from './StrikeFields';

const { OFFSET, PREMIUM, STRIKE } = STRIKE_TYPES;

type Row = Omit<TimeBasedEntryRule, 'id'>;

const initialTimeBasedEntryRule: Omit<Row, 'qty'> = {
  strikeType: PREMIUM,
  orderSide: 'SELL',
  ceStrike: '100',
  peStrike: '100',
  time: clockText(now()),
};

/** Entries that wait for a time of day: the stored ones, and below them one row to fill in. */
export const TimeBasedEntry = () => {
  const page = useEntryPage();
  const { contract } = page;
  const { cache, lotSize } = contract;
  const { data: stored = [] } = useTimeRule();

  const defaultRow = (): Row => ({ ...initialTimeBasedEntryRule, qty: String(page.orderQuantity) });
  const [row, setRow] = useState(defaultRow);
  const [error, setError] = useState<string>();
  useWhenChanged([stored.some(({ isApplied }) => isApplied)], () => dropAppliedTimeRules(cache));
  useWhenChanged([contract.underlying], () =>
    setRow((present) => ({ ...present, ...strikesElsewhere(present), qty: defaultRow().qty })),
  );

  const inWholeLots = (): Row => ({
    ...row,
    qty: String(findNearestMultiple(cache, Number(row.qty), lotSize) || row.qty),
  });
  useLotRounding([row, lotSize], () => setRow(inWholeLots()));

  const addTimeEntryRule = () => {
    const failure = validateTimeEntryRow(row);
    setError(failure);
    if (failure) return;
    timeBasedEntryRules.add(cache, {
      id: String(timeBasedEntryRules.read(cache).length + 1),
      ...inWholeLots(),
      addedAt: now(),
    });
  };
  const changeStored = (id: string, change: Partial<Row>) =>
    timeBasedEntryRules.change(
      cache,
      (rule) => rule.id === id,
      (rule) => ({ ...rule, ...change }),
    );

  return (
    <div>
      <RuleRows aria-label="Time based entries">
        {stored.map((rule) =>
          rule.isApplied ? null : (
            <TimeRow
              key={rule.id}
              row={rule}
              contract={contract}
              onEdit={(change) => changeStored(rule.id, change)}
              onPlaceNow={() => handleTimeBasedEnterNow(page, rule)}
              onDelete={() => deleteTimeEntryRule(cache, rule.id)}
            />
          ),
        )}
        <TimeRow
          row={row}
          contract={contract}
          onEdit={(change) => setRow({ ...row, ...change })}
          onPlaceNow={() => handleTimeBasedEnterNow(page, row)}
          onAdd={addTimeEntryRule}
        />
      </RuleRows>
      <FormError>{error}</FormError>
    </div>
  );
};

interface TimeRowProps {
  row: Row;
  contract: SelectedContract;
  onEdit: (change: Partial<Row>) => void;
  onPlaceNow: () => void;
  /** The row that is not stored yet has `onAdd`, the stored rows have `onDelete`. */
  onAdd?: () => void;
  onDelete?: () => void;
}

const TimeRow = ({ row, contract, onEdit, onPlaceNow, onAdd, onDelete }: TimeRowProps) => {
  const disabled = !onAdd;
  const strikes = { row, contract, onEdit, disabled };
  return (
    <RuleRow>
      <StrikeTypeField {...strikes} order={[PREMIUM, OFFSET, STRIKE]} placeholder="Select Type" />
      <SwitchButton value={row.orderSide} between={SIDES} onSwitch={(orderSide) => onEdit({ orderSide })} />
      <StrikeFields {...strikes} />
      <LotsField
        label="Qty"
        value={row.qty}
        lotSize={contract.lotSize}
        disabled={disabled}
        onEdit={(qty) => onEdit({ qty })}
      />
      <TimeField width={98} value={row.time} disabled={disabled} onChange={(time) => onEdit({ time })} />
      <RowButtons>
        <AddButton title="Add Rule" placement="left" disabled={disabled} onClick={onAdd} />
        <PlaceNowButton title="Place Order Now" onClick={onPlaceNow} />
        <DeleteButton title="Delete Rule" placement="right" onClick={onDelete} />
      </RowButtons>
    </RuleRow>
  );
};
