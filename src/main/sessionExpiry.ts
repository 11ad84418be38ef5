import { now } from '../model/clock';
import type { AppWindow, MessageBox, Platform } from '../shell/platform';
import { fetchServerTime } from './clock';

const REFERENCE_LASTS = 15 * 60_000;
const SECOND = 1000;
const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** 03:00 UTC: 08:30 in India, before the market opens. */
const EXPIRES_AT = 3 * 60 * MINUTE;
/** The expiry still counts for a program that starts this soon after it, because its sessions may be older. */
const STILL_COUNTS = 5 * SECOND;
/** In minutes of the UTC day: 09:10 to 15:30 in India. So the new page is ready when the market opens at 09:15. */
const SESSIONS_NEEDED = { from: 3 * 60 + 40, until: 10 * 60 };

const askToLogIn: MessageBox = {
  kind: 'warning',
  title: 'Token Expired',
  message: 'Your session has expired. Please login again.',
};

let timer: NodeJS.Timeout | undefined;

/**
 * Tells the user once a day, by the reference clock, that the sessions have expired, and reloads the page when he has
 * read it. Shortly before and while the market is open, the page reloads at once: without sessions no stop loss acts.
 */
export const scheduleDailySessionExpiry = (platform: Platform, mainWindow: AppWindow): void => {
  let reference = { time: 0, at: 0 };
  const readReference = async () => {
    reference = { time: await fetchServerTime(), at: now() };
  };
  const isExpiry = createExpiryCheck();
  let areExpired = false;

  const tell = async () => {
    await platform.showMessageBox(mainWindow, askToLogIn);
    if (areExpired) mainWindow.push('refresh-app');
    areExpired = false;
  };
  const reloadAtOnce = () => {
    areExpired = false;
    mainWindow.reload();
  };
  const look = (time: number) => {
    const isNews = isExpiry(time) && !areExpired;
    areExpired ||= isNews;
    if (areExpired && areSessionsNeeded(time)) reloadAtOnce();
    else if (isNews) void tell();
  };

  readReference();
  clearInterval(timer);
  timer = setInterval(() => {
    if (now() - reference.at >= REFERENCE_LASTS) readReference();
    look(reference.at ? reference.time + now() - reference.at : now());
  }, SECOND);
};

const lastExpiry = (time: number): number => Math.floor((time - EXPIRES_AT) / DAY) * DAY + EXPIRES_AT;

/** Makes a check that is true once after an expiry, even if the last check was long ago: a computer may sleep. */
export const createExpiryCheck = () => {
  let lastLook: number | undefined;
  let told = 0;
  return (time: number): boolean => {
    const expiry = lastExpiry(time);
    // The clock may be set back, and pass the same expiry again.
    const isDue = expiry > (lastLook ?? time - STILL_COUNTS) && expiry > told;
    lastLook = time;
    if (isDue) told = expiry;
    return isDue;
  };
};

const areSessionsNeeded = (time: number): boolean => {
  const date = new Date(time);
  const minute = date.getUTCHours() * 60 + date.getUTCMinutes();
  return date.getUTCDay() % 6 !== 0 && minute >= SESSIONS_NEEDED.from && minute < SESSIONS_NEEDED.until;
};
