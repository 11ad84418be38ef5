import { enqueueSnackbar } from 'notistack';
import type { ThrottleKey } from '../decide/decideOrders';

const QUIET_MS = 2000;

const lastShown = new Map<string, number>();

interface NoticeOptions {
  variant: 'error' | 'warning' | 'info';
  /** Label of the account that the notice is about. */
  brokerId?: string;
}

/** Of the notices that share a throttle key in a short time, only the first is raised. A remark silences no error. */
export const notifyThrottled = (message: string, throttleKey: ThrottleKey, options: NoticeOptions): void => {
  const present = performance.now();
  const kind = `${options.variant} ${throttleKey}`;
  if (present - (lastShown.get(kind) ?? Number.NEGATIVE_INFINITY) <= QUIET_MS) return;
  lastShown.set(kind, present);
  // Each has a key of its own: for half a second after a notice has gone, one with the same key or words is dropped.
  enqueueSnackbar(message, { ...options, key: `${kind} ${present}` });
};
