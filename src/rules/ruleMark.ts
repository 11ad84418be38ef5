export type StepName = 'entry' | 'averaging' | 'booking' | 'stop loss' | 'target';

interface SentStep {
  takeBack: () => void;
  /** Its orders may still all be refused. */
  isWaiting: boolean;
  isRefused: boolean;
}

let marks = 0;

/**
 * Names one rule for as long as the page lives, whatever becomes of its record and of its place in the list, and
 * knows which of its steps are under way. It travels in the record and is never stored.
 */
export class RuleMark {
  readonly #id = ++marks;
  /** The steps of the last pass that sent any, in their order. */
  #sent: SentStep[] = [];
  #refused = new Set<StepName>();

  get id(): number {
    return this.#id;
  }

  get isWaiting(): boolean {
    return this.#sent.some(({ isWaiting }) => isWaiting);
  }

  /**
   * Whether a step is taken now. One that was refused is not tried again before the price has left its level once: a
   * market that stands still would bring the same refused order without end.
   */
  allows(step: StepName, isDue: boolean): boolean {
    if (!isDue) this.#refused.delete(step);
    return isDue && !this.isWaiting && !this.#refused.has(step);
  }

  /** The orders of a step go out. The next one waits for their answer, or until it is known that some are taken. */
  begin(step: StepName, takeBack: () => void) {
    if (!this.isWaiting) this.#sent = [];
    const sent: SentStep = { takeBack, isWaiting: true, isRefused: false };
    this.#sent.push(sent);
    const noteTaken = () => {
      sent.isWaiting = false;
    };
    const answer = (isRefused: boolean) => {
      Object.assign(sent, { isWaiting: false, isRefused });
      if (isRefused) this.#refused.add(step);
      // A step on which a later one has built stays, unless that one is taken back as well.
      while (this.#sent.at(-1)?.isRefused) this.#sent.pop()?.takeBack();
    };
    return { noteTaken, answer };
  }

  toJSON(): undefined {
    return undefined;
  }
}

/** A rule that is new to the page. */
export const marked = <Rule extends object>(rule: Rule): Rule & { mark: RuleMark } => ({
  ...rule,
  mark: new RuleMark(),
});
