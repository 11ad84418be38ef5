/** Milliseconds after the last answer: when the books are read, and when a sum ends without them. */
const READ_AFTER = 4000;
const END_AFTER = 10_000;

/** What a sum knows of its account. */
interface SumBooks {
  /** All that the story shows of this option and side; nothing for an account without a story. */
  shown(): number | undefined;
  isClosed(): boolean;
  /** Answers whether the story is that of a new reading now. */
  read(): Promise<boolean>;
}

/** An order as its broker's stream tells of it. */
interface OrderReport {
  id: string;
  quantity: number;
  unfilled: number;
  state?: string;
}

/** What its sender tells the sum of an order. */
export interface CountedOrder {
  /** The broker has taken it, or may have; the id is empty where the answer names none. */
  answered(id: string): void;
  /** It was refused, or is not sent after all. */
  drop(): void;
}

interface OrderTerms {
  quantity: number;
  isExit?: boolean;
  /** It waits for the trader's own price, so it is on its way only until it is answered. */
  isResting?: boolean;
}

interface Entry extends OrderTerms {
  /** The quantity less what will never be filled. */
  open: number;
  /** Absent until the answer. */
  id?: string;
  /** When it ceased to count, on the page's clock. */
  endedAt?: number;
}

/** The orders of one account on one side of one option, from their decision until its story shows them. */
export class OrderSum {
  readonly #day: Entry[] = [];
  #counting: Entry[] = [];
  /** Of the orders that count: their open units, and how many have no answer yet. */
  #ordered = 0;
  #unanswered = 0;
  #shownBefore: number | undefined;
  /** What the story shows once the last exit has been filled. */
  #shownAfterExit = 0;
  #warnIfOpen: (() => void) | undefined;
  #stopWaiting: (() => void) | undefined;
  #listeners: ((isKnown: boolean) => void)[] = [];

  constructor(private readonly books: SumBooks) {}

  /** In units. The sum ends when it finds nothing left, so that no later fill is taken for one of its own. */
  left(): number {
    if (this.#counting.length === 0) return 0;
    const ordered = this.#ordered;
    const before = this.#shownBefore;
    const growth = before === undefined ? 0 : (this.books.shown() ?? before) - before;
    if (ordered > 0 && ordered > growth) return ordered - growth;
    this.#end(true);
    return 0;
  }

  add({ quantity, isExit, isResting }: OrderTerms): CountedOrder {
    const left = this.left();
    if (left === 0) this.#shownBefore = this.books.shown();
    if (isExit) this.#shownAfterExit = (this.books.shown() ?? 0) + left + quantity;
    const entry: Entry = { quantity, isExit, isResting, open: quantity, id: undefined, endedAt: undefined };
    this.#day.push(entry);
    this.#counting.push(entry);
    this.#ordered += quantity;
    this.#unanswered += 1;
    this.#stopWaiting?.();
    return {
      answered: (id) => this.#answer(entry, id),
      drop: () => {
        this.#reduce(entry, entry.open);
        this.#answer(entry, '');
      },
    };
  }

  /** Takes off what a rejection or a cancellation has left of an order. */
  takeOff(report: OrderReport): void {
    const entry = this.#entryOf(report);
    if (entry) this.#reduce(entry, Math.min(entry.open, report.unfilled));
    this.left();
  }

  /** Whether the reported order was marked as an exit. Without its id it is the last one of that size. */
  wasExit(report: OrderReport): boolean {
    const entry =
      this.#day.findLast(({ id }) => id === report.id) ??
      this.#day.findLast(({ id, open }) => !id && open === report.quantity);
    return entry?.isExit === true;
  }

  /** Whether the last exit has been refused or rejected, or still rests, and nothing else has made up for it. */
  get isExitUnfilled(): boolean {
    return (this.books.shown() ?? 0) < this.#shownAfterExit;
  }

  /** After an exit that is in doubt: `warn` runs unless the next reading of the books shows the position closed. */
  expectClosed(warn: () => void): void {
    this.#warnIfOpen = warn;
    this.#awaitBooks();
  }

  /** Whether an order on its way is no exit. */
  opens(): boolean {
    return this.left() > 0 && this.#counting.some(({ isExit }) => !isExit);
  }

  /** The units of exits that have not left, or are not answered yet. */
  get unansweredExits(): number {
    return this.#counting
      .filter(({ isExit, id }) => isExit && id === undefined)
      .reduce((sum, { open }) => sum + open, 0);
  }

  get unfilledExits(): number {
    const exits = this.#counting.filter(({ isExit }) => isExit).reduce((sum, { open }) => sum + open, 0);
    return Math.min(exits, this.left());
  }

  /** The orders that have counted at any time since that moment. */
  since(moment: number): readonly { open: number }[] {
    this.left();
    return this.#day.filter(({ endedAt }) => endedAt === undefined || endedAt >= moment);
  }

  /** Settles at the end of the sum: to false when nobody knows what has become of its orders. */
  ended(): Promise<boolean> {
    if (this.left() === 0) return Promise.resolve(true);
    return new Promise((resolve) => this.#listeners.push(resolve));
  }

  #reduce(entry: Entry, units: number): void {
    entry.open -= units;
    if (entry.endedAt === undefined) this.#ordered -= units;
  }

  /**
   * A stream may tell of an order before its answer has told the id, and some answers never do: then one of its size
   * stands for it. A cancellation may be that of an earlier order without an id, which counts no more.
   */
  #entryOf({ id, quantity, state }: OrderReport): Entry | undefined {
    const isWhole = ({ open }: Entry) => open === quantity;
    const known = this.#day.findLast((entry) => entry.id === id);
    // Where it has stood for another one, that one stands for it now.
    if (known) return known.open < known.quantity && !known.endedAt ? this.#counting.find(isWhole) : known;
    const mayBeOlder = this.#day.some((entry) => entry.id === '' && entry.endedAt && isWhole(entry));
    if (state === 'cancelled' && mayBeOlder) return undefined;
    return this.#counting.find((entry) => !entry.id && isWhole(entry));
  }

  #answer(entry: Entry, id: string): void {
    const isCounting = entry.endedAt === undefined;
    if (isCounting && entry.id === undefined) this.#unanswered -= 1;
    entry.id = id;
    if (isCounting && entry.isResting) {
      this.#ordered -= entry.open;
      entry.endedAt = performance.now();
      this.#counting = this.#counting.filter((other) => other !== entry);
      if (this.#counting.length === 0) this.#end(true);
    }
    this.#awaitBooks();
  }

  #end(isKnown: boolean): void {
    const endedAt = performance.now();
    for (const entry of this.#counting.splice(0)) entry.endedAt = endedAt;
    this.#ordered = 0;
    this.#unanswered = 0;
    for (const listener of this.#listeners.splice(0)) listener(isKnown);
    this.#awaitBooks();
  }

  get #needsBooks(): boolean {
    return this.left() > 0 || this.#warnIfOpen !== undefined;
  }

  #awaitBooks(): void {
    if (!this.#needsBooks || this.#stopWaiting || this.#unanswered > 0) return;
    let timer = setTimeout(async () => {
      if (!this.#needsBooks) return stop();
      timer = setTimeout(() => finish(false), END_AFTER - READ_AFTER);
      if ((await this.books.read()) && this.#stopWaiting === stop) finish(true);
    }, READ_AFTER);
    const stop = () => {
      clearTimeout(timer);
      this.#stopWaiting = undefined;
    };
    const finish = (isRead: boolean) => {
      stop();
      const warn = this.#warnIfOpen;
      this.#warnIfOpen = undefined;
      this.#end(isRead);
      if (!isRead || !this.books.isClosed()) warn?.();
    };
    this.#stopWaiting = stop;
  }
}
