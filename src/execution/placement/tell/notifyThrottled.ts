import { enqueueSnackbar } from 'notistack';
import type { ThrottleKey } from '../decide/decideOrders';

const QUIET_MS = 2000;

const lastShown = new Map<string, number>();

interface NoticeOptions {
  variant: 'error' | 'warning' | 'info';
  /** Label of the account that the notice is about. */
  brokerId?: string;
  /** Of notices that wait or show, those with the same key are one; without a key, those with the same words. */
  key?: string;
}

/** Of the notices that share a throttle key in a short time, only the first is raised. A remark silences no error. */
export const notifyThrottled = (message: string, throttleKey: ThrottleKey, options: NoticeOptions): void => {
  const present = performance.now();
  const kind = `${options.variant} ${throttleKey}`;
  if (present - (lastShown.get(kind) ?? Number.NEGATIVE_INFINITY) <= QUIET_MS) return;
  lastShown.set(kind, present);
  enqueueSnackbar(message, options);
};
