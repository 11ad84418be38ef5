import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Link from '@mui/material/Link';
import Stack from '@mui/material/Stack';
import { type ChangeEvent, type SubmitEvent, useState } from 'react';
import { Link as RouterLink } from 'react-router';
import { deleteMtmDatabase } from '../../model/page';
import { InputComponent } from '../../ui/page';
import { AccountFrame } from './AccountFrame';
import { PasswordField } from './PasswordField';
import {
  emptyRegisterForm,
  inputFilters,
  type RegisterErrors,
  type RegisterForm as RegisterFormValues,
  validateRegisterForm,
} from './registerForm';
import { StateSelect } from './StateSelect';
import { useReferral } from './useReferral';
import { useRegister } from './useRegister';

type TextField = Exclude<keyof RegisterFormValues, 'state'>;

export const RegisterForm = () => {
  const [form, setForm] = useState(emptyRegisterForm);
  const [errors, setErrors] = useState<RegisterErrors>({});
  const { code, query } = useReferral();
  const { register, isBusy } = useRegister(code);

  const change = <Field extends keyof RegisterFormValues>(field: Field, value: RegisterFormValues[Field]) => {
    setForm((present) => ({ ...present, [field]: value }));
    setErrors((present) => ({ ...present, [field]: undefined }));
  };
  const textField = (name: TextField, label: string, placeholder: string) => ({
    name,
    label,
    placeholder,
    isRequired: true,
    value: form[name],
    errors,
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      change(name, inputFilters[name]?.(target.value) ?? target.value),
  });

  const handleRegisterSubmit = (event: SubmitEvent) => {
    event.preventDefault();
    const found = validateRegisterForm(form);
    setErrors(found);
    void (Object.keys(found).length === 0 ? register(form) : deleteMtmDatabase());
  };

  return (
    <AccountFrame title="Sign Up" width={640}>
      <Stack component="form" noValidate onSubmit={handleRegisterSubmit} sx={{ gap: 2 }}>
        <Box sx={{ display: 'grid', gap: 2, gridTemplateColumns: { sm: '1fr 1fr' }, alignItems: 'start' }}>
          <InputComponent
            {...textField('first_name', 'First Name', 'Enter your first name')}
            inputProps={{ maxLength: 50, autoFocus: true, autoComplete: 'given-name' }}
          />
          <InputComponent
            {...textField('last_name', 'Last Name', 'Enter your last name')}
            inputProps={{ maxLength: 50, autoComplete: 'family-name' }}
          />
          <InputComponent
            {...textField('email', 'Email Address', 'Enter your email address')}
            type="email"
            inputProps={{ maxLength: 100, autoComplete: 'email' }}
          />
          <InputComponent
            {...textField('phone_number', 'Phone Number', 'Enter 10-digit mobile number')}
            type="tel"
            inputProps={{ inputMode: 'numeric', autoComplete: 'tel-national' }}
          />
          <PasswordField
            {...textField('password', 'Password', 'Enter your password')}
            inputProps={{ autoComplete: 'new-password' }}
          />
          <PasswordField
            {...textField('confirmPassword', 'Confirm Password', 'Enter your password')}
            inputProps={{ autoComplete: 'new-password' }}
          />
          <StateSelect
            label="State*"
            value={form.state}
            error={errors.state}
            onChange={(state) => change('state', state)}
          />
          <InputComponent
            {...textField('city', 'City', 'Enter your city')}
            inputProps={{ maxLength: 50, autoComplete: 'address-level2' }}
          />
        </Box>
        <Button type="submit" variant="contained" loading={isBusy}>
          Sign Up
        </Button>
        <Stack direction="row" sx={{ justifyContent: 'center', gap: 1 }}>
          Already have an account?
          <Link component={RouterLink} to={{ pathname: '/login', search: query }}>
            Sign In
          </Link>
        </Stack>
      </Stack>
    </AccountFrame>
  );
};
