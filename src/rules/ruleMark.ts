import { nextPause } from './nextPause';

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
  /** The refused exits that would have ended the rule, each with the pause before its next try. */
  readonly #refusedEnds = new Map<StepName, { pause: number; until: number }>();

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

  /**
   * Whether an exit that ends the rule is due now. It waits for no other step, and goes on being tried for as long as its
   * level is passed.
   */
  allowsEnd(step: StepName, isDue: boolean): boolean {
    if (!isDue) this.#refusedEnds.delete(step);
    return isDue && performance.now() >= (this.#refusedEnds.get(step)?.until ?? 0);
  }

  isTriedAgain(step: StepName): boolean {
    return this.#refusedEnds.has(step);
  }

  postponeEnd(step: StepName): void {
    const pause = nextPause(this.#refusedEnds.get(step)?.pause);
    this.#refusedEnds.set(step, { pause, until: performance.now() + pause });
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
