import { generateId } from './generateId';

export type StepName = 'entry' | 'averaging' | 'booking' | 'stop loss' | 'target';

interface SentStep {
  takeBack: () => void;
  /** Its orders may still all be refused. */
  isWaiting: boolean;
  isRefused: boolean;
  /** The rule has been exited since, and what had not left was called off. */
  isCalledOff?: boolean;
}

/**
 * Names one rule, whatever becomes of its record and of its place in the list, and knows which of its steps are under way.
 * It travels in the record; only the name is stored.
 */
export class RuleMark {
  /** The steps of the last pass that sent any, in their order. */
  #sent: SentStep[] = [];
  #refused = new Set<StepName>();
  /** Its accounts owe the exit of a stop loss or a target: until that is paid it does nothing else. */
  isExiting = false;

  constructor(readonly id = generateId()) {}

  get isWaiting(): boolean {
    return this.#sent.some(({ isWaiting }) => isWaiting);
  }

  /**
   * Whether a step is taken now. One that was refused is not tried again before the price has left its level once: a
   * market that stands still would bring the same refused order without end.
   */
  allows(step: StepName, isDue: boolean): boolean {
    if (!isDue) this.#refused.delete(step);
    return isDue && !this.isWaiting && !this.isExiting && !this.#refused.has(step);
  }

  /** Whether an exit that ends the rule is due now. It waits for no other step. */
  allowsEnd(isDue: boolean): boolean {
    return isDue && !this.isExiting;
  }

  /** The orders of a step go out. The next one waits for their answer, or until it is known that some are taken. */
  begin(step: StepName, takeBack: () => void) {
    if (!this.isWaiting) this.#sent = [];
    if (step === 'stop loss' || step === 'target')
      for (const earlier of this.#sent) earlier.isCalledOff = true;
    const sent: SentStep = { takeBack, isWaiting: true, isRefused: false };
    this.#sent.push(sent);
    const noteTaken = () => {
      sent.isWaiting = false;
    };
    /** Answers whether the trader has to hear of a refusal. */
    const answer = (isRefused: boolean): boolean => {
      Object.assign(sent, { isWaiting: false, isRefused });
      if (isRefused) this.#refused.add(step);
      // A step on which a later one has built stays, unless that one is taken back as well.
      while (this.#sent.at(-1)?.isRefused) this.#sent.pop()?.takeBack();
      return !sent.isCalledOff;
    };
    return { noteTaken, answer };
  }

  toJSON(): string {
    return this.id;
  }
}

/** A rule that is new to the page, also one that an earlier page has stored. */
export const marked = <Rule extends object>(rule: Rule): Rule & { mark: RuleMark } => {
  const stored = 'mark' in rule ? rule.mark : undefined;
  return { ...rule, mark: new RuleMark(typeof stored === 'string' ? stored : undefined) };
};
