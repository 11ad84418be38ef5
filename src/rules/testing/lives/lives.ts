import { vi } from 'vitest';
import { diary } from '../common/diary';
import { type Life, pass, lives as running } from '../common/pageLife';
import type { Address } from './addresses';
import { forgetNotices, type Screens, showScreens } from './board';
import { openBrowser } from './browser';
import type { ProgramPage } from './program';

interface Program<Page> extends Screens {
  open(address: Address): Page;
}

/** The pages of the program, one after the other or, by mistake, beside each other. */
export const keepLives = <Page extends ProgramPage>(
  load: () => Promise<Program<Page>>,
  late: keyof Screens = 'Dashboard',
  start: Address = '/dashboard',
) => {
  let pages: (Page & { life: Life })[] = [];
  const browser = openBrowser();

  const open = async () => {
    // The day's clock stands still while the modules load.
    vi.resetModules();
    const program = await load();
    showScreens(program, late);
    const life: Life = { isOver: false };
    pages.push({ ...running.run(life, () => program.open(start)), life });
  };
  const end = ({ isCrash = false } = {}) => {
    for (const { life, unmount } of pages) {
      if (!isCrash) running.run(life, () => dispatchEvent(new Event('pagehide')));
      life.isOver = true;
      running.run(life, unmount);
    }
    pages = [];
    forgetNotices();
    browser.left();
  };
  const first = () => pages[0]!;
  let loading: Promise<void> | undefined;
  const reload = async () => {
    diary.note('the page is loaded anew');
    end();
    // What the old page was about to draw would take the next page for its own.
    await pass(50);
    await open();
  };
  return {
    open,
    end,
    close: () => {
      end();
      browser.close();
    },
    openSecond: open,
    forgetFiles: browser.forgetFiles,
    /** A reload that the program asks for comes when the program's own code has ended. */
    reload: () => {
      // Within the old page's context, the next page would run on as a part of it.
      loading ??= running
        .exit(() => Promise.resolve().then(reload))
        .finally(() => {
          loading = undefined;
        });
      return loading;
    },
    awaitReload: () => loading,
    screen: () => (pages.length > 0 ? first().screen() : 'nothing'),
    isLive: () => pages.length > 0 && first().isLive(),
    arm: (...guard: Parameters<ProgramPage['arm']>) => running.run(first().life, () => first().arm(...guard)),
    dialog: () => (pages.length > 0 ? first().dialog() : ''),
    retryExit: () => running.run(first().life, () => first().retryExit()),
    saveSettings: () => running.run(first().life, () => void first().saveSettings()),
    act: <Answer>(deed: (page: Page) => Answer) => running.run(first().life, () => deed(first())),
    /** Runs what happens to the window as a part of the page. */
    within: <Answer>(deed: () => Answer) => running.run(first().life, deed),
  };
};
export type Lives = ReturnType<typeof keepLives>;
