import { now, utcDay } from '../clock';
import type { ErrorNotification, NoticeVariant } from '../records';
import { openMtmDb } from './historyDatabase';
import { extractBrokerFromMessage } from './noticeBroker';

/** Sent on the page after a notice has been stored. */
export const NOTICE_STORED_EVENT = 'error-notification-updated';

const variants: readonly string[] = [
  'error',
  'warning',
  'success',
  'info',
  'default',
] satisfies NoticeVariant[];

const variantOf = (text: string | undefined): NoticeVariant => {
  const variant = text?.toLowerCase() || 'default';
  return variants.includes(variant) ? (variant as NoticeVariant) : 'info';
};

type Notice = Pick<ErrorNotification, 'message' | 'variant' | 'brokerId' | 'timestamp'>;

/** Several parts of the page may show the same notice at once; it is stored once. */
const REPETITION_MS = 1000;
let previous: Notice | undefined;

const repeats = (notice: Notice): boolean =>
  previous?.message === notice.message &&
  previous.variant === notice.variant &&
  previous.brokerId === notice.brokerId &&
  notice.timestamp - previous.timestamp < REPETITION_MS;

/** Adds a notice to the notification log. A failure goes to the console alone: a notice of it would come back here. */
export const saveErrorNotification = async (shown: {
  message: string;
  variant?: string;
  brokerId?: string | number | null;
  timestamp?: number;
}): Promise<void> => {
  const message = shown.message.trim();
  if (!message) return;
  const brokerId = extractBrokerFromMessage(message, shown.brokerId);
  const notice: Notice = {
    message,
    variant: variantOf(shown.variant),
    timestamp: shown.timestamp ?? now(),
    ...(brokerId && { brokerId }),
  };
  if (repeats(notice)) return;
  previous = notice;
  try {
    const time = new Date(notice.timestamp).toTimeString().slice(0, 8);
    await (await openMtmDb()).add('error-notifications', { ...notice, date: utcDay(notice.timestamp), time });
    window.dispatchEvent(new Event(NOTICE_STORED_EVENT));
  } catch (error) {
    console.error('Failed to save the error notification to the local database:', error);
  }
};

/** Counts the notices in the database itself, since reading a long log would hold up the prices. */
export const countErrorNotifications = async () => {
  const { store } = (await openMtmDb()).transaction('error-notifications');
  const byVariant = store.index('by-variant');
  const [all, errors, warnings] = await Promise.all([
    store.count(),
    byVariant.count('error'),
    byVariant.count('warning'),
  ]);
  return { all, errors, warnings };
};

/** The notification log, newest first. */
export const loadErrorNotifications = async (
  limit = Number.POSITIVE_INFINITY,
): Promise<ErrorNotification[]> => {
  const notices: ErrorNotification[] = [];
  try {
    const { store } = (await openMtmDb()).transaction('error-notifications');
    let cursor = await store.index('by-timestamp').openCursor(null, 'prev');
    while (cursor && notices.length < limit) {
      const notice = cursor.value as ErrorNotification;
      const brokerId = notice.brokerId ?? extractBrokerFromMessage(notice.message);
      notices.push({ ...notice, ...(brokerId && { brokerId }) });
      cursor = await cursor.continue();
    }
    return notices;
  } catch (error) {
    console.error('Failed to load the error notifications from the local database:', error);
    return [];
  }
};
