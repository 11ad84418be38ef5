import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import { useWhenChanged } from '../../model/page';
import { type AtmEntryRule, generateId, STRIKE_TYPES } from '../../rules';
import {
  atmEntryRules,
  type SelectedContract,
  selectedContractName,
  tellPriceMissing,
  useAtmRules,
  useEntryPage,
  watchedPrice,
} from '../../rules/page';
import { AddButton, ButtonPlace, DeleteButton, RowButtons, SIDES, SwitchButton } from '../fields/buttons';
import { CheckField } from '../fields/CheckField';
import { ChoiceField } from '../fields/ChoiceField';
import { LotsField, useLotRounding } from '../fields/LotsField';
import { NumberField } from '../fields/NumberField';
import { hasErrors, withoutErrorsOf } from '../fields/numberChecks';
import { FormError, RuleRow, RuleRows } from '../fields/RuleRow';
import { type AtmErrors, priceLabelOf, validateAtmRule } from './entryChecks';
import { inWholeLots } from './inWholeLots';
import { StrikeFields, StrikeTypeField, strikesElsewhere } from './StrikeFields';

const { OFFSET, PREMIUM, STRIKE } = STRIKE_TYPES;

const entryTypes = [
  ['ATM', 'ATM Wise'],
  ['SPOT', 'Spot Wise'],
  ['SYNT_FUT', 'Synt. Fut.'],
] as const;

const blankRow = (quantity: number): AtmEntryRule => ({
  id: generateId(),
  entryType: 'ATM',
  straddleStrike: 'ATM',
  atmEntryPrice: '',
  atmAmount: 0,
  hedgeFlag: false,
  quantity: Number(quantity) || 0,
  isActive: false,
  orderSide: 'SELL',
  strikeType: OFFSET,
  ceStrike: 'ATM',
  peStrike: 'ATM',
});

/** Entries that wait for a level of the ATM straddle, the spot or the synthetic future. */
export const AtmRule = () => {
  const page = useEntryPage();
  const { contract } = page;
  const { cache, lotSize } = contract;
  const { data: stored } = useAtmRules();

  /** The stored rules and a new one, each as the trader has left its row. */
  const loadRows = (present: readonly AtmEntryRule[] = []): AtmEntryRule[] => {
    const saved = atmEntryRules.read(cache).filter((rule) => rule?.atmEntryPrice);
    const isSaved = ({ id }: AtmEntryRule) => saved.some((rule) => rule.id === id);
    const unsaved = present.find((row) => !row.isActive && !isSaved(row));
    return [
      ...saved.map((rule) => ({ ...rule, ...present.find(({ id }) => id === rule.id), isActive: true })),
      unsaved ?? blankRow(page.orderQuantity),
    ];
  };
  const [rows, setRows] = useState(() => loadRows());
  const [errors, setErrors] = useState<Record<string, AtmErrors>>({});
  useWhenChanged([stored], () => setRows(loadRows));
  useWhenChanged([contract.underlying, contract.expiry], () => {
    // The price and the quantity of one contract are wrong for another.
    const elsewhere = { atmEntryPrice: '', quantity: page.orderQuantity };
    const isUnsaved = ({ isActive }: AtmEntryRule) => !isActive;
    setRows((present) =>
      loadRows(present.filter(isUnsaved).map((row) => ({ ...row, ...strikesElsewhere(row), ...elsewhere }))),
    );
    setErrors({});
  });
  useLotRounding([rows, lotSize], () => setRows(rows.map((row) => inWholeLots(contract, row))));

  const updateAtmRuleField = (id: string, change: Partial<AtmEntryRule>) => {
    setRows((all) => all.map((row) => (row.id === id ? { ...row, ...change } : row)));
    const changed = 'ceStrike' in change || 'peStrike' in change ? { ceOrPe: true } : change;
    setErrors((all) => ({ ...all, [id]: withoutErrorsOf(all[id], changed) }));
  };

  const saveAtmRule = (row: AtmEntryRule) => {
    const found = validateAtmRule(row, rows);
    setErrors({ ...errors, [row.id]: found });
    if (hasErrors(found)) return;
    const atmAmount = watchedPrice(page, row.entryType);
    if (!atmAmount) return tellPriceMissing(row.entryType);
    const rule = {
      ...inWholeLots(contract, row),
      contract: selectedContractName(cache),
      atmAmount,
      isActive: true,
    };
    const isSame = ({ id }: AtmEntryRule) => id === row.id;
    if (atmEntryRules.read(cache).some(isSame)) atmEntryRules.change(cache, isSame, () => rule);
    // If a saved row has no rule any more, the rule has fired a moment ago.
    else if (row.isActive) return;
    else atmEntryRules.add(cache, rule);
    const label = row.entryType === 'SYNT_FUT' ? 'Synt. Fut.' : row.entryType;
    enqueueSnackbar(`${label} rule saved successfully`, { variant: 'success' });
  };

  const deleteAtmRule = (id: string) =>
    atmEntryRules.change(
      cache,
      (rule) => rule.id === id,
      () => null,
    );

  return (
    <RuleRows aria-label="ATM entry rules">
      {rows.map((row) => (
        <AtmRow
          key={row.id}
          row={row}
          errors={errors[row.id] ?? {}}
          contract={contract}
          onEdit={(change) => updateAtmRuleField(row.id, change)}
          onSave={() => saveAtmRule(row)}
          onDelete={() => deleteAtmRule(row.id)}
        />
      ))}
    </RuleRows>
  );
};

interface AtmRowProps {
  row: AtmEntryRule;
  errors: AtmErrors;
  contract: SelectedContract;
  onEdit: (change: Partial<AtmEntryRule>) => void;
  onSave: () => void;
  onDelete: () => void;
}

const AtmRow = ({ row, errors, contract, onEdit, onSave, onDelete }: AtmRowProps) => (
  <RuleRow>
    <ChoiceField
      name="Entry type"
      value={row.entryType}
      choices={entryTypes}
      onChoose={(entryType) => onEdit({ entryType })}
      width={96}
    />
    <StrikeTypeField row={row} contract={contract} onEdit={onEdit} order={[OFFSET, PREMIUM, STRIKE]} />
    <div>
      <RuleRow sx={{ p: 0 }}>
        <StrikeFields row={row} contract={contract} onEdit={onEdit} error={Boolean(errors.ceOrPe)} />
      </RuleRow>
      <FormError>{errors.ceOrPe}</FormError>
    </div>
    <SwitchButton value={row.orderSide} between={SIDES} onSwitch={(orderSide) => onEdit({ orderSide })} />
    <NumberField
      label={priceLabelOf(row)}
      value={row.atmEntryPrice}
      error={errors.atmEntryPrice}
      onEdit={(atmEntryPrice) => onEdit({ atmEntryPrice })}
    />
    <LotsField
      label="Quantity"
      value={row.quantity}
      lotSize={contract.lotSize}
      error={errors.quantity}
      onEdit={(quantity) => onEdit({ quantity })}
    />
    {row.orderSide === 'SELL' && (
      <CheckField label="Hedges" checked={row.hedgeFlag} onCheck={(hedgeFlag) => onEdit({ hedgeFlag })} />
    )}
    <RowButtons>
      <AddButton title="Add Rule" placement="left" onClick={onSave} />
      {row.isActive ? <DeleteButton name="Delete Rule" onClick={onDelete} /> : <ButtonPlace />}
    </RowButtons>
  </RuleRow>
);
