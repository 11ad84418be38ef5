import { type ComponentType, memo } from 'react';
import type { UserSettings } from '../../model/user/records';
import { type SettingStore, type SettingsFormErrors, useSettingStoreContext } from '../settingStore';

interface FieldProps {
  name: keyof UserSettings;
  /** The error that belongs to the field. */
  error?: keyof SettingsFormErrors;
}

/** What a field gets from the form around it. */
interface StoredSetting<Value> {
  value: Value | null | undefined;
  /** What is wrong with the value. */
  message: string | null | undefined;
  handleChange: SettingStore['handleChange'];
}

/** Ties a field to its setting, and draws it again only when that changes, not with every key that is typed. */
export const settingField = <Props extends FieldProps, Value>(
  Field: ComponentType<Props & StoredSetting<Value>>,
) => {
  const StillField = memo(Field) as unknown as typeof Field;
  return (props: Props) => {
    const { formData, errors, handleChange } = useSettingStoreContext()!;
    return (
      <StillField
        {...props}
        value={formData[props.name] as Value}
        message={props.error && errors[props.error]}
        handleChange={handleChange}
      />
    );
  };
};
