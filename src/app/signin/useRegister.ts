import { useQueryClient } from '@tanstack/react-query';
import { deleteMtmDatabase } from '../../model/page';
import { userSettingsKey } from '../../model/user/keys';
import type { AccountBootstrapData } from '../../model/user/records';
import type { SignUpRequest } from '../../shell/account';
import { useUserRegister } from '../../shell/account/page';
import { logInfo } from '../../shell/logging/page';
import { notifyFailure, useBusy, useEmailCode } from '../../ui/page';
import type { RegisterForm } from './registerForm';
import { useLeave } from './useLeave';
import { useStartSession } from './useStartSession';

const signUpRequest = (form: RegisterForm, referralCode: string): SignUpRequest => ({
  first_name: form.first_name.trim(),
  last_name: form.last_name.trim(),
  email: form.email.trim().toLowerCase(),
  phone_number: form.phone_number.trim(),
  password: form.password,
  state: form.state,
  city: form.city.trim(),
  ...(referralCode && { referral_code: referralCode }),
});

/** Makes a new user, who trades on paper and verifies the e-mail next. */
export const useRegister = (referralCode: string) => {
  const cache = useQueryClient();
  const [isLeaving, leaveFor] = useLeave();
  const { mutateAsync: askForAccount } = useUserRegister();
  const { sendCode } = useEmailCode();
  const { keepUser, applySettings, tradeOnPaper } = useStartSession();
  const [isBusy, run] = useBusy();

  const signUp = async (form: RegisterForm) => {
    const request = signUpRequest(form, referralCode);
    const { email, referral_code } = request;
    if (referral_code) {
      logInfo(`User Action Register with Referral [User: ${email}] [Ref: ${referral_code}]`, {
        email,
        referral_code,
      });
    } else logInfo(`User Action Register [User: ${email}]`, { email });

    let account: AccountBootstrapData | undefined;
    try {
      account = await askForAccount(request);
    } catch (failure) {
      notifyFailure(failure, 'Registration failed. ');
      throw failure;
    }
    if (account?.access_token) tradeOnPaper(account.access_token);
    keepUser(account ?? {}, email);
    if (account?.setting) {
      cache.setQueryData(userSettingsKey, account.setting);
      applySettings(account.setting);
    }
    await sendCode(email);
    leaveFor('/verify');
  };

  const register = (form: RegisterForm) => run(() => signUp(form).finally(deleteMtmDatabase));
  return { register, isBusy: isBusy || isLeaving };
};
