import { useMutation, useQuery } from '@tanstack/react-query';
import { userSettingsKey } from '../../model/user/keys';
import {
  askAccountService,
  deleteBrokerCredentials,
  fetchAngleOneToken,
  fetchNirmalBangToken,
  fetchUserLogin,
  handleSendOtp,
  handleVerifyOtp,
  loadUserSettings,
  storeUpstoxSession,
  updatePassword,
  upsertUserSettings,
  userAuthLogout,
  userAuthRegister,
  useZerodhaTokenStore,
} from './accountActions';
import type { AccountTotp, UpstoxCodeExchange } from './records';

const HOUR_MS = 3_600_000;

/** The user's settings; null when nobody is signed in. */
export const useUserSettings = () =>
  useQuery({ queryKey: userSettingsKey, queryFn: loadUserSettings, retry: 2, staleTime: HOUR_MS });

/** A call that is not repeated by itself. The caller awaits it and tells the user how it went. */
export const useAction = <Input, Answer>(
  mutationKey: readonly string[],
  mutationFn: (input: Input) => Promise<Answer>,
) => useMutation({ mutationKey, mutationFn, retry: 0 });

/** Answers all settings as they stand after the change; the caller puts them into the cache. */
export const useUpsertSettings = () => useAction(['user', 'setting', 'upsert'], upsertUserSettings);

export const useSendOtp = () => useAction(['user', 'sendOtp'], handleSendOtp);
export const useVerifyOtp = () => useAction(['user', 'verifyOtp'], handleVerifyOtp);
export const useUserLogin = () => useAction(['user', 'login'], fetchUserLogin);
export const useUpdatePassword = () => useAction(['user', 'login'], updatePassword);
export const useUserRegister = () => useAction(['user', 'register'], userAuthRegister);
export const useUserLogout = () => useAction<void, unknown>(['user', 'logout'], userAuthLogout);
export const useBrokerDelete = () => useAction(['user', 'broker', 'delete'], deleteBrokerCredentials);

export const useZerodhaToken = () => useAction(['user', 'zerodha', 'token'], useZerodhaTokenStore);
export const useUpstoxToken = () => useAction(['user', 'upstox', 'token'], storeUpstoxSession);

/** Exchanges the code from Upstox's login page for a session at Upstox. */
export const useUpstoxAuthToken = () =>
  useAction(['user', 'upstox', 'authToken'], (exchange: UpstoxCodeExchange) =>
    askAccountService('exchangeUpstoxCode', exchange),
  );

export const useAngleOneToken = () =>
  useAction(['user', 'AngleOneToken'], ({ totp, brokerId }: AccountTotp) =>
    fetchAngleOneToken(totp, brokerId),
  );

export const useNirmalBangToken = () =>
  useAction(['user', 'nirmalBangToken'], ({ totp, brokerId }: AccountTotp) =>
    fetchNirmalBangToken(totp, brokerId),
  );
