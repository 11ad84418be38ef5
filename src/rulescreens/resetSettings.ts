import { getUserData } from '../model/page';
import { askAccountService, useAction } from '../shell/account/page';

/** Puts the user's settings back to the account service's defaults. */
const resetSetting = () => askAccountService('resetUserSetting', { authToken: getUserData().access_token });

export const useResetSettings = () => useAction<void, unknown>(['user', 'setting', 'reset'], resetSetting);
