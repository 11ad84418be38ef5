import { PositionLtp } from '../../execution/page';
import { byExpiry, ExpiringInstrumentOptions, formatIsoExpiryDate } from '../../model';
import { STRIKE_TYPES } from '../../rules';
import {
  AddButton,
  DeleteButton,
  OPTION_TYPES,
  RowButtons,
  SIDES,
  SwitchButton,
  WordButton,
} from '../fields/buttons';
import { ChoiceField } from '../fields/ChoiceField';
import { LotsField } from '../fields/LotsField';
import { RowText, RuleRow } from '../fields/RuleRow';
import { OFFSET_LABELS, strikesAround } from '../fields/strikeChoices';
import { type LegRow, lotOfRow } from './premiumDrafts';
import type { PremiumScreen } from './premiumScreens';
import type { PremiumFormState } from './usePremiumForm';

const strikeTypes = [
  [STRIKE_TYPES.OFFSET, 'Range'],
  ['2', 'Strike'],
] as const;

interface PremiumLegRowProps {
  screen: PremiumScreen;
  form: PremiumFormState;
  row: LegRow;
}

export const PremiumLegRow = ({ screen: { sizedBy }, form, row }: PremiumLegRowProps) => {
  const { instrumentName: underlying, isDisabled: disabled } = row;
  const edit = (change: Partial<LegRow>) => form.updateLeg(row.id, change);
  const expiries = byExpiry(form.contracts[underlying]).map(
    ({ expiry }) => [expiry, formatIsoExpiryDate(expiry)] as const,
  );
  const strikes =
    row.strikeType === STRIKE_TYPES.OFFSET
      ? OFFSET_LABELS.CE
      : strikesAround(form.atmStrikeOf(underlying), underlying);
  return (
    <RuleRow>
      {sizedBy === 'ratio' && (
        <>
          <RowText>{row.id}.</RowText>
          <ChoiceField
            name="Underlying"
            value={underlying}
            choices={ExpiringInstrumentOptions}
            disabled={disabled}
            onChoose={(instrumentName) => edit({ instrumentName })}
            width={{ xs: 84, xl: 112 }}
          />
        </>
      )}
      {sizedBy !== 'distance' && (
        <ChoiceField
          name="Select expiry date"
          value={row.instrumentExpiry}
          choices={expiries}
          onChoose={(instrumentExpiry) => edit({ instrumentExpiry })}
          width={78}
        />
      )}
      <SwitchButton value={row.orderSide} between={SIDES} onSwitch={(orderSide) => edit({ orderSide })} />
      <SwitchButton
        value={row.derivativeType}
        between={OPTION_TYPES}
        onSwitch={(derivativeType) => edit({ derivativeType })}
      />
      <ChoiceField<string>
        name="Strike type"
        placeholder="Select Type"
        value={row.strikeType}
        choices={strikeTypes}
        disabled={disabled}
        onChoose={(strikeType) => edit({ strikeType })}
        width={72}
      />
      <ChoiceField
        name="Strike"
        placeholder="Strike"
        value={row.strike}
        choices={strikes}
        disabled={disabled}
        onChoose={(strike) => edit({ strike })}
        width={84}
      />
      {sizedBy === 'quantity' && (
        <LotsField
          label="Qty"
          value={row.qty}
          lotSize={lotOfRow(form.contracts, row)}
          disabled={disabled}
          onEdit={(qty) => edit({ qty })}
        />
      )}
      {sizedBy === 'ratio' && (
        <WordButton
          sx={{ minWidth: 36, px: 0 }}
          onClick={() => edit({ ratioOf: row.ratioOf === 'ratioA' ? 'ratioB' : 'ratioA' })}
        >
          {row.ratio || 'Ratio'}
        </WordButton>
      )}
      <RowText sx={{ minWidth: 40, textAlign: 'right' }}>
        <PositionLtp value={row} />
      </RowText>
      <RowButtons>
        <AddButton title="Add Row" disabled={disabled} onClick={() => form.addRow(row)} />
        <DeleteButton title="Delete Rule" onClick={() => form.deleteRow(row.id)} />
      </RowButtons>
    </RuleRow>
  );
};
