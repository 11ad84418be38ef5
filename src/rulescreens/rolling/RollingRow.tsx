import { ExpiringInstrumentOptions } from '../../model';
import { getOpenStrangle } from '../../model/page';
import { ROLLING_OPTIONS, type RollingRuleRow } from '../../rules';
import { intervalOf, readStrikeKey } from '../../rules/page';
import { AddButton, DeleteButton, RowButtons } from '../fields/buttons';
import { type Choice, ChoiceField } from '../fields/ChoiceField';
import { legChoices } from '../fields/legChoices';
import { NumberField } from '../fields/NumberField';
import { RuleRow } from '../fields/RuleRow';
import { areBandTypesOff, isDerivativeOff, isSideOff, isUnderlyingOff, type RowPlace } from './rowConflicts';

const { STRADDLE, STRANGLE, ALL, HALF_INTERVAL } = ROLLING_OPTIONS;

interface RollingRowProps {
  place: RowPlace;
  straddles: readonly string[];
  /** Price rules are active. */
  isLocked: boolean;
  onChange: (values: Partial<RollingRuleRow>) => void;
  onAdd: () => void;
  onDelete: () => void;
}

type TextName = Exclude<keyof RollingRuleRow, 'isDisabled'>;

export const RollingRow = ({ place, straddles, isLocked, onChange, onAdd, onDelete }: RollingRowProps) => {
  const { row, selected } = place;
  const type = row.selectedRollingOption;
  const underlying = row.istrumentName || selected;
  const { cePositions, pePositions } = getOpenStrangle();
  // Of a stored rule only the band and the price type can be changed.
  const isFixed = isLocked || row.isDisabled;
  const choice = (name: TextName, width: number, choices: readonly Choice<string>[]) => ({
    width,
    choices,
    value: row[name] ?? '',
    disabled: isFixed,
    onChoose: (value: string) => onChange({ [name]: value }),
  });
  const text = (name: TextName, disabled: boolean | undefined) => ({
    disabled,
    value: row[name],
    onEdit: (value: string) => onChange({ [name]: value }),
  });
  const offered = (values: readonly string[], isOff: (place: RowPlace, value: string) => boolean) =>
    values.map((value): Choice<string> => [value, value, isOff(place, value)]);

  const types: Choice<string>[] = [
    [STRADDLE, 'Straddle', areBandTypesOff(place)],
    [STRANGLE, 'Strangle', areBandTypesOff(place)],
    [ALL, 'All'],
    [HALF_INTERVAL, 'S 1/2'],
  ];
  const strikes = straddles.map((key): Choice<string> => [key, readStrikeKey(key).strike]);
  const shifts = [1, 2, 3, 4].map((steps) => String(steps * intervalOf(underlying)));
  return (
    <RuleRow role="group" aria-label={`Rolling rule ${row.id}`}>
      <ChoiceField name="Rule type" {...choice('selectedRollingOption', 88, types)} />
      {(type === ALL || type === HALF_INTERVAL) && (
        <ChoiceField
          name="Underlying"
          {...choice('istrumentName', 112, offered(ExpiringInstrumentOptions, isUnderlyingOff))}
          value={underlying}
        />
      )}
      {type === ALL && (
        <ChoiceField
          label="Derivative"
          {...choice('derivativeType', 68, offered(['All', 'CE', 'PE'], isDerivativeOff))}
        />
      )}
      {type === HALF_INTERVAL && (
        <ChoiceField label="Round off" {...choice('roundoff', 120, ['ATM Strike', 'Current Price'])} />
      )}
      {type === STRADDLE && (
        <ChoiceField name="Strike" placeholder="Strike" {...choice('rollingStraddleStrike', 112, strikes)} />
      )}
      {type === STRANGLE && (
        <>
          <ChoiceField
            name="Call"
            placeholder="Call"
            {...choice('ceRollingStrangleStrike', 100, legChoices(cePositions, 'CE'))}
          />
          <ChoiceField
            name="Put"
            placeholder="Put"
            {...choice('peRollingStrangleStrike', 100, legChoices(pePositions, 'PE'))}
          />
        </>
      )}
      {type !== HALF_INTERVAL && (
        <>
          <NumberField label="Upper bound" width={80} {...text('upperBound', isLocked)} />
          <NumberField label="Lower bound" width={80} {...text('lowerBound', isLocked)} />
        </>
      )}
      <ChoiceField
        name="Price type"
        placeholder="Select Type"
        {...choice('isSynth', 94, ['Spot', 'Synthetic'])}
        disabled={false}
      />
      {type !== HALF_INTERVAL && (
        <>
          <NumberField label="Next Interval" width={78} {...text('nextInterval', isFixed)} />
          <ChoiceField label="Shift Pts" {...choice('shiftingPoints', 64, shifts)} />
        </>
      )}
      {type === ALL && (
        <ChoiceField
          label="TransType"
          {...choice('transType', 70, offered(['Sell', 'Buy', 'All'], isSideOff))}
        />
      )}
      <RowButtons>
        <AddButton title="Add Rule" onClick={onAdd} disabled={isLocked} />
        <DeleteButton title="Delete Rule" onClick={onDelete} disabled={isLocked} />
      </RowButtons>
    </RuleRow>
  );
};
