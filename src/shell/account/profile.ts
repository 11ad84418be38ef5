import { upsertProfileMutationKey } from '../../model/keys';
import { getUserData } from '../../model/page';
import type { UserProfile } from '../../model/user/records';
import { askAccountService } from './accountActions';
import { useAction } from './hooks';

/** Saves these fields of the user's profile. */
const updateProfile = (reqPayload: UserProfile) =>
  askAccountService('updateUserProfile', { reqPayload, authToken: getUserData().access_token });

export const useUpsertProfile = () => useAction(upsertProfileMutationKey, updateProfile);
