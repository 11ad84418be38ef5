import type { Page } from 'puppeteer-core';
import { accountLabel, type BrokerAccount, pause } from '../src/model';
import { diary } from '../src/rules/testing/common/diary';
import type { Family } from './breakFamily';

/** How long a passed level may take, and how long its trader may not know why it does not act. */
const PATIENCE_MS = 10_000;

/** Units by option. Whoever has sold them holds less than nothing. */
export type Book = Record<string, number>;

/** How far a scene has come. */
export interface Progress {
  /** What each account has to keep. */
  due: Book[];
  hasPassed: boolean;
  /** The trader has a page before him. */
  isThere: boolean;
  /** The trader has ended the level before it has acted. */
  isEnded: boolean;
  /** Nothing is at fault any more. */
  isSound: boolean;
}

const hasClosedMore = (book: Book, due: Book): boolean =>
  Object.keys({ ...book, ...due }).some((option) => (book[option] ?? 0) > (due[option] ?? 0));
const isOpen = (book: Book, due: Book): boolean =>
  Object.entries(book).some(([option, units]) => units < (due[option] ?? 0));

/** What the trader can read at this moment; nothing while there is no page. */
const screenOf = (page: Page): Promise<string> =>
  Promise.race([
    page.$$eval('.notistack-MuiContent, [role=alertdialog], [role=alert]', (all) =>
      all.map(({ textContent }) => textContent).join(' | '),
    ),
    pause(2000).then(() => ''),
  ]).catch(() => '');

/**
 * Whether the text tells why the account's level does not act. Without prices no level can act, on paper neither. If a
 * switch to paper trading ends a level while its exit is tried again, the level counts as taken away, and only the
 * notice of the switch tells of it.
 */
const tellsOf = (account: BrokerAccount, text: string): boolean =>
  text.includes(accountLabel(account)) ||
  (account.role === 'primary' && text.includes('Please set again what your open positions need')) ||
  /stop loss\w*[^.]* (do not|cannot)|reconnecting market data/i.test(text);

/**
 * Holds the program to its laws until all has been sound for a while, and returns those that it has broken. If the
 * trader's turn has ended an exit of the primary, a notice names that exit, and the rest is left to him.
 */
export const watchLaws = async (
  page: Page,
  { accounts, held }: Pick<Family, 'accounts' | 'held'>,
  progress: Progress,
  isEnding: boolean,
): Promise<string[]> => {
  const broken = new Set<string>();
  let [screen, said] = ['', ''];
  let silentSince: number | undefined;
  let soundSince: number | undefined;
  const stillOpen = () => {
    const books = held();
    return accounts.filter((_, place) => isOpen(books[place]!, progress.due[place]!));
  };
  const isOver = () => {
    if (soundSince === undefined) return false;
    const isWaiting = !progress.isEnded && stillOpen().length > 0;
    return performance.now() - soundSince > (isWaiting ? 30_000 : 5000);
  };
  while (!isOver()) {
    const before = screen;
    screen = await screenOf(page);
    if (screen !== before) diary.note(`screen: ${screen}`);
    const { due, hasPassed, isThere, isEnded, isSound } = progress;
    if (isThere) said += screen;
    if (held().some((book, place) => hasClosedMore(book, due[place]!))) broken.add('closed too much');
    const [open] = stillOpen();
    const isSilent = hasPassed && isThere && !isEnded && open && !tellsOf(open, screen);
    silentSince = isSilent ? (silentSince ?? performance.now()) : undefined;
    if (silentSince && performance.now() - silentSince > PATIENCE_MS) broken.add('dead in silence');
    if (isSound) soundSince ??= performance.now();
    await pause(250);
  }
  const isLeftToHim = (account: BrokerAccount) => progress.isEnded || (isEnding && tellsOf(account, said));
  if (!stillOpen().every(isLeftToHim)) broken.add('open for good');
  for (const law of broken) diary.note(`BROKEN ${law}`);
  return [...broken];
};
