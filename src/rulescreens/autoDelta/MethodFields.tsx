import { generateAtmOptionsCallPut, generateStrikePriceList } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { AUTO_DELTA_METHODS, AUTO_SHIFT, SHIFT_MODES, STRIKE_TYPES } from '../../rules';
import { CheckField } from '../fields/CheckField';
import { ChoiceField } from '../fields/ChoiceField';
import { NumberField } from '../fields/NumberField';
import { bind, type DeltaFields } from './deltaForm';

const { ADDITIONAL_SELL, ADDITIONAL_BUY, SYNTHETIC, SPREAD, SHIFTING } = AUTO_DELTA_METHODS;
const { OFFSET, PREMIUM, STRIKE } = STRIKE_TYPES;

const methods = [
  [ADDITIONAL_SELL, 'Add Sell'],
  [ADDITIONAL_BUY, 'Add Buy'],
  [SYNTHETIC, 'Synthetic'],
  [SPREAD, 'Spread'],
  [SHIFTING, 'Shifting'],
] as const;

const strikeTypes = [
  [PREMIUM, 'Premium'],
  [OFFSET, 'Range'],
  [STRIKE, 'Strike'],
] as const;

const shiftModes = [
  [SHIFT_MODES.RISKING_ON, 'Risking On'],
  [SHIFT_MODES.RISKING_OFF, 'Risking Off'],
] as const;

const shifts = [
  ['1', 'Shift One'],
  ['2', 'Shift Two'],
  ['3', 'Shift Three'],
  [AUTO_SHIFT, 'Shift Auto'],
] as const;

const offsets = generateAtmOptionsCallPut(30, 'CE');

const StrikeFields = (fields: DeltaFields) => {
  const { atmPrice, instrumentName } = useInstrumentStoreContext();
  const { method, strikeType } = fields.values;
  const { text, choice } = bind(fields);
  const strikes =
    strikeType === STRIKE ? generateStrikePriceList(atmPrice, instrumentName, 40).map(String) : offsets;
  return (
    <>
      <ChoiceField
        name="Strike type"
        placeholder="Select Type"
        choices={strikeTypes.slice(method === SYNTHETIC ? 1 : 0)}
        {...choice('strikeType')}
      />
      {strikeType === PREMIUM ? (
        <NumberField label="Premium" width={96} {...text('strike')} />
      ) : (
        <ChoiceField name="Strike" placeholder="Select Strike" choices={strikes} {...choice('strike')} />
      )}
    </>
  );
};

/** How the rule adjusts the positions, and how often. */
export const MethodFields = (fields: DeltaFields) => {
  const { values, isLocked, onChange } = fields;
  const { method } = values;
  const { text, choice } = bind(fields);
  const limit = values.shiftingMethod === SHIFT_MODES.RISKING_ON ? 'Max shift strike' : 'Min shift strike';
  return (
    <>
      <ChoiceField
        name="Method"
        placeholder="Select Method"
        choices={methods}
        width={104}
        {...choice('method')}
      />
      {method !== SPREAD && method !== SHIFTING && <StrikeFields {...fields} />}
      {method === SPREAD && (
        <>
          <NumberField label="Premium 1" width={72} {...text('premiumOne')} />
          <NumberField label="Premium 2" width={72} {...text('premiumTwo')} />
          <NumberField label="Max Qty" width={64} {...text('maxQty')} />
        </>
      )}
      {method === SHIFTING && (
        <>
          <ChoiceField label="Shift Mode" choices={shiftModes} width={102} {...choice('shiftingMethod')} />
          <ChoiceField label="Strike To Shift" choices={shifts} width={102} {...choice('shiftingStrike')} />
          <ChoiceField
            label={limit}
            placeholder={limit}
            choices={offsets}
            width={92}
            {...choice('maxShiftStrike')}
          />
        </>
      )}
      <NumberField label="Max Count" width={70} {...text('maxCount')} />
      {(method === ADDITIONAL_SELL || method === SPREAD) && (
        <CheckField
          label="Hedges"
          checked={values.hedgeFlag}
          disabled={isLocked}
          onCheck={(hedgeFlag) => onChange({ hedgeFlag })}
        />
      )}
    </>
  );
};
