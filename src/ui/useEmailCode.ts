import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { unsentCodeKey } from '../model/user/keys';
import { useSendOtp } from '../shell/account/page';
import { notifyFailure } from './notices/notifyFailure';

/** Gives the function that has a code sent to an e-mail address. A failed request is shown and thrown. */
export const useEmailCode = () => {
  const cache = useQueryClient();
  const { mutateAsync: sendOtp } = useSendOtp();

  const sendCode = async (email: string, { saysSuccess = true } = {}): Promise<void> => {
    let message: string;
    try {
      message = (await sendOtp({ email }))?.message || 'OTP sent successfully';
    } catch (failure) {
      notifyFailure(failure, 'Send Email OTP failed. ');
      throw failure;
    }
    // When the mail could not go out, the account service says so in an answer with the status of a success.
    const hasFailed = message.includes('Failed to send OTP');
    cache.setQueryData(unsentCodeKey, hasFailed ? email : '');
    if (hasFailed || saysSuccess) {
      enqueueSnackbar(message, { variant: hasFailed ? 'error' : 'success' });
    }
  };
  return { sendCode };
};
