import type { UserProfile } from '../app/records';
import { askAccountService, useAction } from '../shell/account/page';
import { upsertProfileMutationKey } from './keys';
import { getUserData } from './storage';

/** Saves these fields of the user's profile. */
export const updateProfile = (reqPayload: UserProfile) =>
  askAccountService('updateUserProfile', { reqPayload, authToken: getUserData().access_token });

export const useUpsertProfile = () => useAction(upsertProfileMutationKey, updateProfile);
