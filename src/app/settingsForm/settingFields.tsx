import FormControlLabel from '@mui/material/FormControlLabel';
import InputAdornment from '@mui/material/InputAdornment';
import TextField from '@mui/material/TextField';
import { type MouseEvent, useId } from 'react';
import { readQtyCode } from '../../rules';
import { HedgeSwitch } from '../pieces/HedgeSwitch';
import { InfoInlineLabel, InfoLabel } from '../pieces/InfoLabel';
import type { SettingNumber, SettingSwitch, UserSettings } from '../records';
import { type SettingsFormErrors, useSettingStoreContext } from '../settingStore';
import { setting, shownSettings } from '../userSettings';
import { ChoiceField } from './ChoiceField';
import { actions, type Choice, fractions } from './choices';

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
  /** Keeps the text that was typed, with its sign. Otherwise the setting is the number without one. */
  asTyped?: boolean;
  /** 0 is a value, not a field left empty. */
  showsZero?: boolean;
  min?: number;
  max?: number;
  hasArrows?: boolean;
}

export const NumberSetting = ({
  name,
  label,
  info,
  placeholder,
  unit,
  error,
  required = false,
  asTyped = false,
  showsZero = false,
  min,
  max,
  hasArrows = true,
}: NumberSettingProps) => {
  const { formData, errors, handleChange } = useSettingStoreContext()!;
  const id = useId();
  const value = formData[name] ?? '';
  const message = error && errors[error];
  return (
    <div>
      <InfoLabel htmlFor={id} label={label} info={info} required={required} />
      <TextField
        id={id}
        type="number"
        size="small"
        fullWidth
        value={value === 0 && !showsZero ? '' : value}
        onChange={({ target: { value: text } }) =>
          handleChange(name, asTyped || text === '' ? text : Math.abs(Number(text)))
        }
        placeholder={placeholder}
        error={Boolean(message)}
        helperText={message}
        slotProps={{
          htmlInput: { min, max, step: 'any', 'aria-required': required },
          input: {
            endAdornment: unit && <InputAdornment position="end">{unit}</InputAdornment>,
            // The wheel is to move the form, not the number that has the focus.
            onWheel: ({ target }) => (target as HTMLElement).blur(),
          },
        }}
        sx={{
          '& input': { textOverflow: 'ellipsis', appearance: hasArrows ? undefined : 'textfield' },
          // The arrows take no room before the user turns to the field.
          '& input:not(:hover, :focus)::-webkit-inner-spin-button': { display: 'none' },
        }}
      />
    </div>
  );
};

interface ChoiceSettingProps extends SettingProps<Exclude<keyof typeof shownSettings, 'is_trailing'>> {
  choices: readonly Choice[];
  /** What is stored for no choice, where there may be none. */
  none?: string | number;
}

export const ChoiceSetting = ({ name, choices, ...field }: ChoiceSettingProps) => {
  const { formData, handleChange } = useSettingStoreContext()!;
  const chosen = choices.find(({ value }) => String(value) === String(formData[name]));
  return (
    <ChoiceField
      {...field}
      choices={choices}
      value={chosen?.value ?? shownSettings[name]}
      onChange={(value) => handleChange(name, value as string)}
    />
  );
};

interface QuantityCodeSettingProps {
  name: 'sl_quantity' | 'target_quantity';
  fractionInfo: string;
  actionInfo: string;
}

/** How much of a position acts, and what is done with it: two pick-lists that make one setting. */
export const QuantityCodeSetting = ({ name, fractionInfo, actionInfo }: QuantityCodeSettingProps) => {
  const { formData, handleChange } = useSettingStoreContext()!;
  const { fraction, action } = readQtyCode(formData[name]);
  return (
    <>
      <ChoiceField
        label="Fraction"
        info={fractionInfo}
        value={fraction}
        choices={fractions}
        onChange={(chosen) => handleChange(name, `${chosen} ${action}`)}
      />
      <ChoiceField
        label="Action"
        info={actionInfo}
        value={action}
        choices={actions}
        onChange={(chosen) => handleChange(name, `${fraction} ${chosen}`)}
      />
    </>
  );
};

/** A press on the icon asks for help. It must not turn the switch to whose label the icon belongs. */
const keepSwitch = (event: MouseEvent) => {
  if (event.target instanceof SVGElement) event.preventDefault();
};

type SwitchSettingProps = Omit<SettingProps<SettingsOf<SettingSwitch>>, 'info'> & { info?: string };

export const SwitchSetting = ({ name, label, info }: SwitchSettingProps) => {
  const { formData, handleChange } = useSettingStoreContext()!;
  return (
    <FormControlLabel
      control={
        <HedgeSwitch
          checked={setting(formData, name)}
          onChange={(_, isOn) => handleChange(name, isOn ? 1 : 0)}
        />
      }
      label={info ? <InfoInlineLabel label={label} info={info} /> : label}
      slotProps={{ typography: { variant: 'body2' } }}
      onClick={keepSwitch}
    />
  );
};
