import { deployment, now } from '../../model';

export type LogLevel = 'info' | 'warn' | 'error';

interface LogLine {
  service: 'pavona-client';
  level: LogLevel;
  message: string;
  context: object;
  /** Milliseconds since 1970. */
  date: number;
}

const SEND_DELAY_MS = 2000;
/** The most lines that are kept while the service cannot be reached. Beyond that, the oldest are dropped. */
const MOST_WAITING = 2000;

let isStarted = false;
let isSendPending = false;
let waiting: LogLine[] = [];

/** Called once when the main page loads. Until then, and without settings, no line leaves the machine. */
export const startLogService = (): void => {
  const { clientToken, site } = deployment().logging;
  if (isStarted || !clientToken || !site) return;
  isStarted = true;
  addEventListener('pagehide', () => void send(true));
};

export const sendToLogService = (level: LogLevel, message: string, context: object): void => {
  if (!isStarted) return;
  waiting.push({ service: 'pavona-client', level, message, context, date: now() });
  if (waiting.length > MOST_WAITING) waiting.shift();
  scheduleSend();
};

const scheduleSend = (): void => {
  if (isSendPending) return;
  isSendPending = true;
  setTimeout(() => {
    isSendPending = false;
    void send();
  }, SEND_DELAY_MS);
};

/** `isClosing` lets the request outlive the page. */
const send = async (isClosing = false): Promise<void> => {
  if (waiting.length === 0) return;
  const lines = waiting;
  waiting = [];
  const { clientToken, site } = deployment().logging;
  try {
    await fetch(site, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', authorization: `Bearer ${clientToken}` },
      body: `[${lines.map(asJson).join()}]`,
      keepalive: isClosing,
      redirect: 'error',
    });
  } catch {
    waiting = [...lines, ...waiting].slice(-MOST_WAITING);
    scheduleSend();
  }
};

const asJson = (line: LogLine): string => {
  try {
    return JSON.stringify(line);
  } catch {
    return JSON.stringify(line, eachOnce());
  }
};

/** Leaves out what a cycle would repeat. */
const eachOnce = () => {
  const seen = new Set<unknown>();
  return (_name: string, value: unknown) => {
    if (typeof value !== 'object' || value === null) return value;
    if (seen.has(value)) return undefined;
    seen.add(value);
    return value;
  };
};
