import { now } from '../model/clock';
import type { AppWindow, Platform } from '../shell/platform';
import { fetchServerTime } from './clock';

const REFERENCE_LASTS = 15 * 60_000;
const SECOND = 1000;
/** 03:00 UTC: 08:30 in India, before the market opens. */
const EXPIRY = { hour: 3 };

let timer: NodeJS.Timeout | undefined;

/** Tells the user once a day that the session has expired, by the reference clock. */
export const scheduleDailySessionExpiry = (platform: Platform, mainWindow: AppWindow): void => {
  let reference = { time: 0, at: 0 };
  const readReference = async () => {
    reference = { time: await fetchServerTime(), at: now() };
  };
  const isExpiry = createExpiryCheck();

  readReference();
  clearInterval(timer);
  timer = setInterval(() => {
    if (now() - reference.at >= REFERENCE_LASTS) readReference();
    const time = reference.at ? reference.time + now() - reference.at : now();
    if (isExpiry(time)) showSessionExpiredDialog(platform, mainWindow);
  }, SECOND);
};

/** True once when an expiry has passed since the check before, also where the computer has slept over it. */
export const createExpiryCheck = () => {
  const lastExpiry = (time: number) => {
    const date = new Date(time);
    const today = date.setUTCHours(EXPIRY.hour, 0, 0, 0);
    return today <= time ? today : today - 86_400_000;
  };
  let told: number | undefined;
  return (time: number): boolean => {
    const expiry = lastExpiry(time);
    const isDue = told !== undefined && expiry > told;
    told = Math.max(told ?? expiry, expiry);
    return isDue;
  };
};

const showSessionExpiredDialog = async (platform: Platform, window: AppWindow) => {
  await platform.showMessageBox(window, {
    kind: 'warning',
    title: 'Token Expired',
    message: 'Your session has expired. Please login again.',
  });
  window.push('refresh-app');
};
