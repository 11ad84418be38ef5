import { watchAttempts } from './patience';
import { onRenewal } from './renewal';
import { type Frame, openSocket, type Socket, type SocketEvent } from './socket';
import type { LineWatch } from './watchLine';

const RECONNECT_DELAY = 5000;
const HEARTBEAT_INTERVAL = 10_000;

/** A socket of the page that comes back by itself. */
export interface Line extends Pick<Socket, 'isOpen' | 'send'>, Pick<LineWatch, 'refused' | 'pricesCame'> {}

/** What one broker's socket does in its own way. */
export interface LinePlan {
  /** Asked before every attempt. Without an address, or with a failure, the attempt has failed. */
  address(): string | undefined | Promise<string | undefined>;
  onOpen?(line: Line): void;
  /** If this throws, only the one frame is lost. */
  onFrame(frame: Frame, line: Line): void;
  onError?(): void;
  /** The connection has ended unasked or was never made; the next attempt follows. */
  onClose?(): void;
  /** Sent every ten seconds. */
  heartbeat?(): string;
  /** The console's words for an error of the socket, for a frame that failed, and before another attempt. */
  words?: { error?: string; badFrame?: string; retry?: string };
}

/** Opens a socket, and opens it again five seconds after every end that `close` did not ask for. */
export const openLine = (
  plan: () => LinePlan,
  watch: LineWatch,
  open = openSocket,
): Line & { close(): void } => {
  let socket: Socket | undefined;
  let retry: ReturnType<typeof setTimeout> | undefined;
  let heart: ReturnType<typeof setInterval> | undefined;
  let isEnded = false;
  const attempts = watchAttempts();

  const line: Line = {
    isOpen: () => socket?.isOpen() ?? false,
    send: (data) => socket?.send(data),
    refused: watch.refused,
    pricesCame: watch.pricesCame,
  };
  // The exception is not logged: it holds the address, and with it a token.
  const logError = () =>
    console.error(plan().words?.error ?? 'WebSocket error:', 'the connection has failed');

  const beat = () => {
    const text = plan().heartbeat?.();
    if (text) line.send(text);
  };
  const opened = () => {
    attempts.succeeded();
    watch.opened();
    if (plan().heartbeat) heart = setInterval(beat, HEARTBEAT_INTERVAL);
    plan().onOpen?.(line);
  };
  const received = (frame: Frame) => {
    try {
      plan().onFrame(frame, line);
    } catch (error) {
      console.error(plan().words?.badFrame ?? 'Error processing message:', error);
    }
  };
  const lost = () => {
    socket = undefined;
    attempts.ended();
    clearInterval(heart);
    retry = setTimeout(() => {
      const words = plan().words?.retry;
      if (words) console.log(words);
      void connect();
    }, RECONNECT_DELAY);
    plan().onClose?.();
    watch.lost();
  };
  const failed = () => {
    logError();
    plan().onError?.();
  };
  const giveUp = () => {
    socket?.close();
    failed();
    lost();
  };
  const hear = (event: SocketEvent) => {
    if (event.type === 'message') received(event.frame);
    else if (event.type === 'open') opened();
    else if (event.type === 'error') failed();
    else lost();
  };
  const connect = async () => {
    try {
      const asked = plan().address();
      const address = asked instanceof Promise ? await asked : asked;
      if (address && !isEnded) {
        socket = open(address, hear);
        attempts.begun(giveUp);
      }
    } catch {
      logError();
    }
    if (!isEnded && !socket) lost();
  };
  void connect();
  const stopRenewing = onRenewal(() => {
    // Without a socket, the next attempt is planned or under way already.
    if (!socket) return;
    socket.close();
    socket = undefined;
    attempts.ended();
    clearInterval(heart);
    plan().onClose?.();
    void connect();
  });

  return {
    ...line,
    close: () => {
      isEnded = true;
      stopRenewing();
      clearTimeout(retry);
      attempts.ended();
      clearInterval(heart);
      watch.end();
      socket?.close();
      socket = undefined;
    },
  };
};
