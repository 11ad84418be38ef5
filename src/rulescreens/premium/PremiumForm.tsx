import Box from '@mui/material/Box';
import { gainColour, useNetPremium } from '../../rules/page';
import { AddRuleButton, RowButtons } from '../fields/buttons';
import { CheckField } from '../fields/CheckField';
import { NumberField } from '../fields/NumberField';
import { FormError, RowText, RuleRow, RuleRows } from '../fields/RuleRow';
import { PremiumLegRow } from './PremiumLegRow';
import type { LegRow } from './premiumDrafts';
import { LEVELS, type PremiumScreen, premiumScreens } from './premiumScreens';
import { type Clone, type PremiumFormState, usePremiumForm } from './usePremiumForm';

/** Builds a rule that trades a set of legs on their net premium. */
const PremiumForm = ({ screen, clone }: { screen: PremiumScreen; clone?: Clone }) => {
  const form = usePremiumForm(screen, clone);
  const { rows, fields, edit } = form;
  return (
    <section aria-label={`New ${screen.kind.name} rule`}>
      {screen.sizedBy === 'ratio' && <RatioFields form={form} />}
      <RuleRows aria-label="Legs">
        {rows.map((row) => (
          <PremiumLegRow key={row.id} screen={screen} form={form} row={row} />
        ))}
      </RuleRows>
      <FormError>{form.rowError}</FormError>
      <RuleRow sx={{ mt: 1 }}>
        <RowText sx={{ minWidth: 136 }}>
          {screen.premiumLabel}
          <NetPremium rows={rows} />
        </RowText>
        {LEVELS.map((level) => (
          <NumberField
            key={level}
            label={screen.formLabels[level]}
            value={fields[level]}
            onEdit={(text) => edit({ [level]: text })}
            width={64}
          />
        ))}
        {screen.sizedBy !== 'distance' && (
          <CheckField
            label="Book Profit"
            checked={fields.bookProfit}
            onCheck={(bookProfit) => edit({ bookProfit })}
          />
        )}
        <RowButtons>
          <AddRuleButton onClick={form.addRule} />
        </RowButtons>
      </RuleRow>
      <FormError>{form.formError}</FormError>
    </section>
  );
};

const RatioFields = ({ form: { fields, edit } }: { form: PremiumFormState }) => (
  <RuleRow>
    <RowText>Qty (lots) :</RowText>
    <NumberField name="Qty (lots)" value={fields.lots} onEdit={(lots) => edit({ lots })} width={64} />
    <RowText sx={{ ml: 2 }}>Ratio :</RowText>
    <NumberField name="Ratio A" value={fields.ratioA} onEdit={(ratioA) => edit({ ratioA })} width={48} />
    <RowText>:</RowText>
    <NumberField name="Ratio B" value={fields.ratioB} onEdit={(ratioB) => edit({ ratioB })} width={48} />
  </RuleRow>
);

/** This figure follows the prices by itself, so that the fields are not drawn again with every tick. */
const NetPremium = ({ rows }: { rows: LegRow[] }) => {
  const premium = useNetPremium(
    rows.map(({ instrumentId, orderSide, ratio }) => ({
      instrumentId,
      type: orderSide === 'BUY' ? 'Buy' : 'Sell',
      multiplier: Number(ratio),
    })),
  );
  return (
    <Box component="b" sx={{ color: gainColour(premium) }}>
      {premium.toFixed(2)}
    </Box>
  );
};

export const Calendar = (clone: Clone) => <PremiumForm screen={premiumScreens.calendar} clone={clone} />;
export const Ratio = (clone: Clone) => <PremiumForm screen={premiumScreens.ratio} clone={clone} />;
export const Churning = () => <PremiumForm screen={premiumScreens.churning} />;
