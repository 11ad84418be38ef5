import { useQueryClient } from '@tanstack/react-query';
import { useNavigate } from 'react-router';
import { saveLastStep, useEndingQuestion } from '../../../rules/page';
import { useUserLogout } from '../../../shell/account/page';
import { forgetUser } from '../startupLoad';

/** Signs the user out: at the account service where it answers, and on this machine in any case. */
export const useLogout = (resetProviders: () => void) => {
  const cache = useQueryClient();
  const navigate = useNavigate();
  const { mutateAsync: logOut, isPending: isLoggingOut } = useUserLogout();
  const { mayEnd, question } = useEndingQuestion();

  const handleLogout = async () => {
    if (!(await mayEnd({ title: 'Log out?', confirmLabel: 'Logout' }))) return;
    try {
      await saveLastStep(cache);
      await logOut();
      resetProviders();
    } catch (error) {
      console.error('handleLogout | error', error);
    }
    forgetUser(cache);
    navigate('/login');
    location.reload();
  };
  return { handleLogout, isLoggingOut, question };
};
