import { withReload } from '../shell';
import type { AppWindow, MessageBox, Platform } from '../shell/platform';

const startedAgain: MessageBox = {
  kind: 'warning',
  title: 'The page has crashed and started again',
  message:
    'Stop losses and limits act again as soon as the dashboard stands. Price rules and timed exits have ended, and exits may have been cut off: please check the positions.',
};

const hasEnded: MessageBox = {
  kind: 'warning',
  title: 'No stop loss acts',
  message:
    'The page keeps crashing, and without it no stop loss, limit or rule acts. Watch your positions at the broker. "OK" tries to start the page once more.',
};

/** Reloads a page that has crashed. A page that keeps crashing is given up. */
export const reloadAfterCrash = (window: AppWindow, giveUp: () => void, onReload?: () => void): void => {
  let reloads: number[] = [];
  window.onCrashed(() => {
    const more = withReload(reloads, performance.now());
    if (!more) return giveUp();
    reloads = more;
    window.reload();
    onReload?.();
  });
};

/** Reloads the main page after a crash, and tells the user, because this page holds the stop losses. */
export const keepMainPage = (platform: Platform, window: AppWindow): void => {
  const tell = (box: MessageBox) => {
    // The window has lost the keyboard together with its page.
    window.bringToFront();
    return platform.showMessageBox(window, box);
  };
  let hasCrashed = false;
  window.onLoaded(() => {
    if (hasCrashed) void tell(startedAgain);
    hasCrashed = false;
  });
  const giveUp = () => void tell(hasEnded).then(window.reload);
  reloadAfterCrash(window, giveUp, () => {
    hasCrashed = true;
  });
};
