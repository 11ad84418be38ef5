/** What the exits of an option were to reach by today's trades, and whether they have gone too far. */
export class ExitGoal {
  /** What the story shows once all exits have filled. */
  #shownAtGoal = 0;
  /** What it showed when exits were found to have reversed the position. */
  #shownAtReversal: number | undefined;
  /** On the page's clock: when an exit of everything has found orders open on this side. */
  #leftOverSince: number | undefined;

  constructor(private readonly shown: () => number | undefined) {}

  /** An exit on top of what others may still fill. Answers what takes it back. */
  add(unfilled: number, quantity: number): () => void {
    const before = this.#shownAtGoal;
    this.#shownAtGoal = Math.max(before, (this.shown() ?? 0) + unfilled + quantity);
    return () => {
      this.#shownAtGoal = Math.max(before, this.#shownAtGoal - quantity);
    };
  }

  /** An exit that the account would have taken, had it taken orders at all. */
  miss(quantity: number): void {
    this.#shownAtGoal = (this.shown() ?? 0) + quantity;
  }

  /** The units of exits that have been refused or rejected, or work still, and that nothing else has made up for. */
  get missing(): number {
    return Math.max(0, this.#shownAtGoal - (this.shown() ?? 0));
  }

  get shownAtGoal(): number {
    return this.#shownAtGoal;
  }

  /** What has failed stays so on the next page and the next day: no reconcile opens by itself what the others have closed. */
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
