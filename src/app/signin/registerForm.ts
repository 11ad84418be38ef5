import { passwordComplaint } from './passwordRules';

export interface RegisterForm {
  first_name: string;
  last_name: string;
  email: string;
  phone_number: string;
  password: string;
  confirmPassword: string;
  /** Numeric code of the state. */
  state: number | '';
  city: string;
}

export const emptyRegisterForm: RegisterForm = {
  first_name: '',
  last_name: '',
  email: '',
  phone_number: '',
  password: '',
  confirmPassword: '',
  state: '',
  city: '',
};

const onlyLetters = (text: string) => text.replace(/[^A-Za-z\s]/g, '');

/** Filters for the text that is typed or pasted into a field. A field without a filter takes everything. */
export const inputFilters: { [Field in keyof RegisterForm]?: (text: string) => string } = {
  first_name: onlyLetters,
  last_name: onlyLetters,
  phone_number: (text) => text.replace(/\D/g, '').slice(0, 10),
  city: (text) => text.replace(/[^A-Za-z\s.-]/g, ''),
};

/** A condition that is met when something is wrong, and what to say then. */
type Check = readonly [isWrong: boolean, message: string];

const nameChecks = (value: string, label: string, letters = /^[A-Za-z\s]+$/): Check[] => {
  const text = value.trim();
  return [
    [!text, `${label} is required`],
    [text.length < 2, `${label} must be at least 2 characters`],
    [!letters.test(text), `${label} should contain letters only`],
  ];
};

const checksOf = (form: RegisterForm): { [Field in keyof RegisterForm]: Check[] } => {
  const email = form.email.trim();
  const phone = form.phone_number.trim();
  const complaint = passwordComplaint(form.password, 'signUp');
  return {
    first_name: nameChecks(form.first_name, 'First name'),
    last_name: nameChecks(form.last_name, 'Last name'),
    email: [
      [!email, 'Email address is required'],
      [!/^[\w.%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}$/.test(email), 'Please enter a valid email address'],
    ],
    phone_number: [
      [!phone, 'Phone number is required'],
      [/\D/.test(phone), 'Phone number must contain numbers only'],
      [phone.length !== 10, 'Phone number must be exactly 10 digits'],
      [!/^[6-9]/.test(phone), 'Please enter a valid 10-digit mobile number'],
    ],
    password: [[complaint !== '', complaint]],
    confirmPassword: [
      [!form.confirmPassword, 'Confirm password is required'],
      [form.confirmPassword !== form.password, 'Passwords must match.'],
    ],
    state: [[!form.state, 'Please select a state']],
    city: nameChecks(form.city, 'City', /^[A-Za-z\s.-]+$/),
  };
};

export type RegisterErrors = { [Field in keyof RegisterForm]?: string };

/** What is wrong with each field; empty when the form can be sent. */
export const validateRegisterForm = (form: RegisterForm): RegisterErrors =>
  Object.fromEntries(
    Object.entries(checksOf(form)).flatMap(([field, checks]) => {
      const failed = checks.find(([isWrong]) => isWrong);
      return failed ? [[field, failed[1]]] : [];
    }),
  );
