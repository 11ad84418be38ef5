import { expect, it } from 'vitest';
import { emptyRegisterForm, inputFilters, type RegisterForm, validateRegisterForm } from './registerForm';

const form: RegisterForm = {
  first_name: 'Asha',
  last_name: 'Rao',
  email: ' Asha.R@example.co.in ',
  phone_number: '9800000001',
  password: 'Trade@123',
  confirmPassword: 'Trade@123',
  state: 27,
  city: 'Navi-Mumbai',
};

it('finds nothing wrong with a right form, and every field missing in an empty one', () => {
  expect(validateRegisterForm(form)).toEqual({});
  expect(validateRegisterForm(emptyRegisterForm)).toEqual({
    first_name: 'First name is required',
    last_name: 'Last name is required',
    email: 'Email address is required',
    phone_number: 'Phone number is required',
    password: 'Password must include: 8+ characters, 1 uppercase letter, 1 number, 1 special character.',
    confirmPassword: 'Confirm password is required',
    state: 'Please select a state',
    city: 'City is required',
  });
});

it.each<[keyof RegisterForm, string, string]>([
  ['first_name', ' A ', 'First name must be at least 2 characters'],
  ['last_name', 'R2', 'Last name should contain letters only'],
  ['email', 'asha@example', 'Please enter a valid email address'],
  ['email', 'asha rao@example.com', 'Please enter a valid email address'],
  ['phone_number', '98000x0001', 'Phone number must contain numbers only'],
  ['phone_number', '980000000', 'Phone number must be exactly 10 digits'],
  ['phone_number', '5800000001', 'Please enter a valid 10-digit mobile number'],
  ['password', 'abcdefgh', 'Password must include: 1 uppercase letter, 1 number, 1 special character.'],
  ['password', 'Abcdef1~`', 'Password must include: 1 special character.'],
  ['confirmPassword', 'Trade@123 ', 'Passwords must match.'],
  ['city', 'X', 'City must be at least 2 characters'],
])('says what is wrong with the %s "%s"', (field, value, message) =>
  expect(validateRegisterForm({ ...form, [field]: value })[field]).toBe(message),
);

it.each([
  ['first_name', 'Zoë 3rd', 'Zo rd'],
  ['phone_number', '+91 98765 43210', '9198765432'],
  ['city', 'St. Pune-2', 'St. Pune-'],
] as const)('lets into %s of "%s" only "%s"', (field, typed, kept) =>
  expect(inputFilters[field]?.(typed)).toBe(kept),
);
