import { useQuery } from '@tanstack/react-query';
import { getUserData } from '../../model/page';
import { userDataKey } from '../../model/user/keys';
import type { UserProfile } from '../../model/user/records';
import { askAccountService } from './accountActions';
import { failureSaying } from './failureSaying';

const HOUR_MS = 3_600_000;

/** The profile as the account service answers it; null, without a request, when nobody is signed in. */
const getProfileData = async (): Promise<{ data: UserProfile } | null> => {
  const authToken = getUserData().access_token;
  if (!authToken) return null;
  const answer = await askAccountService('fetchUserProfile', { authToken });
  const data = answer?.data;
  if (!data) throw failureSaying('The answer brought no profile.');
  return { ...answer, data };
};

/** The signed-in user's profile, which the start of the session has already loaded. */
export const useUserProfile = () =>
  useQuery({ queryKey: userDataKey, queryFn: getProfileData, retry: 2, staleTime: HOUR_MS });
