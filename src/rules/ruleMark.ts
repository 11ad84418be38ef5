import { generateId } from './generateId';

export type StepName = 'entry' | 'averaging' | 'booking' | 'stop loss' | 'target';

interface SentStep {
  takeBack: () => void;
  /** The orders of the step may still all be refused. */
  isWaiting: boolean;
  isRefused: boolean;
  /** The rule has been exited since, and what had not left was called off. */
  isCalledOff?: boolean;
}

/**
 * Identifies a rule, whatever becomes of its record and of its place in the list, and knows which of its steps are
 * under way. The mark travels in the record, but only its id is stored.
 */
export class RuleMark {
  /** The steps of the last pass that sent any, in their order. */
  #sent: SentStep[] = [];
  #refused = new Set<StepName>();
  /** Whether accounts owe the exit of a stop loss or target. Until that is paid the rule does nothing else. */
  isExiting = false;

  constructor(readonly id = generateId()) {}

  get isWaiting(): boolean {
    return this.#sent.some(({ isWaiting }) => isWaiting);
  }

  /**
   * Whether a step is taken now. A step that was refused is not tried again before the price has left its level once:
   * in a market that stands still the same order would be refused without end.
   */
  allows(step: StepName, isDue: boolean): boolean {
    if (!isDue) this.#refused.delete(step);
    return isDue && !this.isWaiting && !this.isExiting && !this.#refused.has(step);
  }

  /** Whether an exit that ends the rule is due now. Such an exit waits for no other step. */
  allowsEnd(isDue: boolean): boolean {
    return isDue && !this.isExiting;
  }

  /** Notes that a step's orders go out. The next step waits for their answer, or until some are known to be taken. */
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

/** Gives a mark to a rule that is new to the page. A rule that an earlier page has stored keeps its id. */
export const marked = <Rule extends object>(rule: Rule): Rule & { mark: RuleMark } => {
  const stored = 'mark' in rule ? rule.mark : undefined;
  return { ...rule, mark: new RuleMark(typeof stored === 'string' ? stored : undefined) };
};
