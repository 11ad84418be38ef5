import FormControlLabel from '@mui/material/FormControlLabel';
import InputAdornment from '@mui/material/InputAdornment';
import TextField from '@mui/material/TextField';
import { type MouseEvent, useId } from 'react';
import { isOn, shownSettings } from '../../model';
import type {
  SettingNumber,
  SettingQuantityCode,
  SettingSwitch,
  UserSettings,
} from '../../model/user/records';
import { readQtyCode } from '../../rules';
import { HedgeSwitch, InfoInlineLabel, InfoLabel } from '../../ui/page';
import type { SettingsFormErrors } from '../settingStore';
import { ChoiceField } from './ChoiceField';
import { actions, type Choice, fractions, stopLossModes } from './choices';
import { settingField } from './settingField';

/** The names of the settings whose values are of one kind. */
type SettingsOf<Value> = {
  [Key in keyof UserSettings]-?: [Value, UserSettings[Key]] extends [
    UserSettings[Key],
    Value | null | undefined,
  ]
    ? Key
    : never;
}[keyof UserSettings];

interface SettingProps<Name> {
  name: Name;
  label: string;
  /** What the setting does, in a sentence. */
  info: string;
}

interface NumberSettingProps extends SettingProps<SettingsOf<SettingNumber>> {
  placeholder: string;
  /** Stands behind the value. */
  unit?: string;
  error?: keyof SettingsFormErrors;
  required?: boolean;
  /** Keeps the text that was typed, with its sign. Otherwise the setting is the number without its sign. */
  asTyped?: boolean;
  /** 0 is a value, not a field left empty. */
  showsZero?: boolean;
  min?: number;
  max?: number;
  hasArrows?: boolean;
}

/** The number without its sign. "0.0" on its way to "0.05" stays a text, because a 0 would vanish from the field. */
const withoutSign = (text: string): SettingNumber =>
  text === '' || /^-?0?\.0+$/.test(text) ? text : Math.abs(Number(text));

export const NumberSetting = settingField<NumberSettingProps, SettingNumber>(
  ({
    name,
    label,
    info,
    placeholder,
    unit,
    required = false,
    asTyped = false,
    showsZero = false,
    min,
    max,
    hasArrows = true,
    value,
    message,
    handleChange,
  }) => {
    const id = useId();
    return (
      <div>
        <InfoLabel htmlFor={id} label={label} info={info} required={required} />
        <TextField
          id={id}
          type="number"
          size="small"
          fullWidth
          value={value === 0 && !showsZero ? '' : (value ?? '')}
          onChange={({ target }) => handleChange(name, asTyped ? target.value : withoutSign(target.value))}
          placeholder={placeholder}
          error={Boolean(message)}
          helperText={message}
          slotProps={{
            htmlInput: { min, max, step: 'any', 'aria-required': required },
            input: {
              endAdornment: unit && (
                <InputAdornment position="end" disableTypography sx={{ color: 'text.secondary' }}>
                  {unit}
                </InputAdornment>
              ),
              // The wheel scrolls the form, and must not change the number that has the focus.
              onWheel: ({ target }) => (target as HTMLElement).blur(),
            },
          }}
          sx={{
            '& input': { textOverflow: 'ellipsis' },
            // The arrows take no room before the user turns to the field.
            [`& input${hasArrows ? ':not(:hover, :focus)' : ''}::-webkit-inner-spin-button`]: {
              display: 'none',
            },
          }}
        />
      </div>
    );
  },
);

interface ChoiceSettingProps extends SettingProps<keyof typeof shownSettings> {
  choices: readonly Choice[];
  /** The value that is stored for no choice; absent where one has to be made. */
  none?: string | number;
}

export const ChoiceSetting = settingField<ChoiceSettingProps, string | number>(
  ({ name, label, info, choices, none, value, handleChange }) => (
    <ChoiceField
      label={label}
      info={info}
      choices={choices}
      none={none}
      value={choices.find((choice) => String(choice.value) === String(value))?.value ?? shownSettings[name]}
      onChange={(chosen) => handleChange(name, chosen as string)}
    />
  ),
);

export const StopLossModeSetting = settingField<SettingProps<'is_trailing'>, SettingSwitch>(
  ({ name, label, info, value, handleChange }) => {
    const [fixed, trailing] = stopLossModes;
    return (
      <ChoiceField
        label={label}
        info={info}
        choices={stopLossModes}
        value={(isOn(value) ? trailing : fixed).value}
        onChange={(mode) => handleChange(name, mode === trailing.value)}
      />
    );
  },
);

interface QuantityCodeSettingProps {
  name: 'sl_quantity' | 'target_quantity';
  fractionInfo: string;
  actionInfo: string;
}

/** How much of a position acts, and what is done with it: two pick-lists that make one setting. */
export const QuantityCodeSetting = settingField<QuantityCodeSettingProps, SettingQuantityCode>(
  ({ name, fractionInfo, actionInfo, value, handleChange }) => {
    const { fraction, action } = readQtyCode(value);
    return (
      <>
        <ChoiceField
          label="Fraction"
          info={fractionInfo}
          choices={fractions}
          value={fraction}
          onChange={(chosen) => handleChange(name, `${chosen} ${action}`)}
        />
        <ChoiceField
          label="Action"
          info={actionInfo}
          choices={actions}
          value={action}
          onChange={(chosen) => handleChange(name, `${fraction} ${chosen}`)}
        />
      </>
    );
  },
);

/** A press on the help icon must not turn the switch to whose label the icon belongs. */
const keepSwitch = (event: MouseEvent) => {
  if (event.target instanceof SVGElement) event.preventDefault();
};

type SwitchSettingProps = Omit<SettingProps<SettingsOf<SettingSwitch>>, 'info'> & { info?: string };

export const SwitchSetting = settingField<SwitchSettingProps, SettingSwitch>(
  ({ name, label, info, value, handleChange }) => (
    <FormControlLabel
      control={
        <HedgeSwitch checked={isOn(value)} onChange={(_, checked) => handleChange(name, checked ? 1 : 0)} />
      }
      label={info ? <InfoInlineLabel label={label} info={info} /> : label}
      slotProps={{ typography: { variant: 'body2' } }}
      onClick={keepSwitch}
    />
  ),
);
