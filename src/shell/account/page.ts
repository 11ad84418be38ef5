export { askAccountService, upsertUserSettings, userPreloadData } from './accountActions';
export {
  useAction,
  useAngleOneToken,
  useBrokerDelete,
  useNirmalBangToken,
  useSendOtp,
  useUpdatePassword,
  useUpsertSettings,
  useUpstoxAuthToken,
  useUpstoxToken,
  useUserLogin,
  useUserLogout,
  useUserRegister,
  useUserSettings,
  useVerifyOtp,
  useZerodhaToken,
} from './hooks';
export { useUpsertProfile } from './profile';
export { useOutdatedMode } from './tradingMode';
export { useUserProfile } from './useUserProfile';
