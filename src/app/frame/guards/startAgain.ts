import { withReload } from '../../../shell';
import { showMessageBox } from '../../../shell/bridge/page';
import { tellAfterReload } from '../../../ui/page';

/** This entry outlives a reload of the window, but not the window itself. */
const ENTRY = 'reloadsByItself';

/** Reloads a page that cannot be drawn any more, because nothing acts on it. If that does not help, a box says so. */
export const startAgain = (): void => {
  const reloads = withReload(JSON.parse(sessionStorage.getItem(ENTRY) ?? '[]'), Date.now());
  if (!reloads) {
    const message =
      'The page cannot be drawn, and without it no stop loss, limit or rule acts. Watch your positions at the broker. "OK" tries to start the page once more.';
    showMessageBox('No stop loss acts', message, () => location.reload());
    return;
  }
  sessionStorage.setItem(ENTRY, JSON.stringify(reloads));
  const notice =
    'The page could not be drawn and has started again. Price rules and timed exits have ended, and exits may have been cut off: please check the positions.';
  tellAfterReload(notice, { variant: 'warning', persist: true, key: notice });
  location.reload();
};
