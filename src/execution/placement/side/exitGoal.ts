/** Follows how much the exits of an option should have closed today, and whether they have closed too much. */
export class ExitGoal {
  /** What the story shows once all exits have filled. */
  #shownAtGoal = 0;
  /** What the story showed when exits were found to have reversed the position. */
  #shownAtReversal: number | undefined;
  /** When an exit of everything has found orders open on this side, on the page's clock. */
  #leftOverSince: number | undefined;

  constructor(private readonly shown: () => number | undefined) {}

  /** Adds an exit on top of what others may still fill. Answers a function that takes it back. */
  add(unfilled: number, quantity: number): () => void {
    const before = this.#shownAtGoal;
    this.#shownAtGoal = Math.max(before, (this.shown() ?? 0) + unfilled + quantity);
    return () => {
      this.#shownAtGoal = Math.max(before, this.#shownAtGoal - quantity);
    };
  }

  /** Notes an exit that the account would have got if it took orders. */
  miss(quantity: number): void {
    this.#shownAtGoal = (this.shown() ?? 0) + quantity;
  }

  /** Units of exits that were refused or rejected, or are still open, and that nothing else has made up for. */
  get missing(): number {
    return Math.max(0, this.#shownAtGoal - (this.shown() ?? 0));
  }

  get shownAtGoal(): number {
    return this.#shownAtGoal;
  }

  /** Goes on with failures of an earlier page or day, so that no reconcile opens by itself what others have closed. */
  takeUp(shownAtGoal: number): void {
    this.#shownAtGoal = shownAtGoal;
  }

  noteReversal(): void {
    this.#shownAtReversal = this.shown();
  }

  /** Whether exits have reversed the position, and nothing has been traded on this side since. */
  get isReversed(): boolean {
    return this.#shownAtReversal !== undefined && this.#shownAtReversal === this.shown();
  }

  noteLeftOver(): void {
    this.#leftOverSince = performance.now();
  }

  get leftOverSince(): number | undefined {
    return this.#leftOverSince;
  }

  /** A reconcile by hand has opened the position at the family again: from now on an automatic one may, too. */
  forget(): void {
    this.#shownAtGoal = 0;
    this.#shownAtReversal = undefined;
    this.#leftOverSince = undefined;
  }
}
