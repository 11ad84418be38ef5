import { cacheKey } from '../cache/cacheKey';
import type { UserProfile, UserSettings } from './records';

/** Null when nobody is signed in. */
export const userSettingsKey = cacheKey<UserSettings | null>()('user', 'settings');

export const settingsFormMutationKey = ['user', 'settings', 'form'] as const;

export const userDataKey = cacheKey<{ data: UserProfile } | null>()('user', 'userData');

/** The e-mail address to which the last code did not go out; empty when it did. */
export const unsentCodeKey = cacheKey<string>()('user', 'unsentCode');

/** True for a few seconds after broker accounts were switched on or changed; feeds and streams then connect again. */
export const isBrokerEnableTriggredKey = cacheKey<boolean>()('isBrokerEnableTriggred');
