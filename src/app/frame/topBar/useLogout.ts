import { useQueryClient } from '@tanstack/react-query';
import { useNavigate } from 'react-router';
import { useUserLogout } from '../../../shell/account/page';
import { forgetUser } from '../startupLoad';

/** Signs the user out: at the account service where it answers, and on this machine in any case. */
export const useLogout = (resetProviders: () => void) => {
  const cache = useQueryClient();
  const navigate = useNavigate();
  const { mutateAsync: logOut, isPending: isLoggingOut } = useUserLogout();

  const handleLogout = async () => {
    try {
      await logOut();
      resetProviders();
    } catch (error) {
      console.error('handleLogout | error', error);
    }
    forgetUser(cache);
    navigate('/login');
    location.reload();
  };
  return { handleLogout, isLoggingOut };
};
