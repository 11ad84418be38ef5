import type { CalendarRule, RatioRule } from '../rules';

/**
 * The rule screens that are still to be built. They stand in their places on the dashboard and show nothing; whoever
 * builds one takes its line away here.
 */
const nothing = () => null;

export const RenderRulesCard = nothing;
export const ActiveRules = nothing;
export const ATMStraddlePriceSLTarget = nothing;
export const Pair = nothing;
export const TimeBasedEntry = nothing;
export const AtmRule = nothing;
export const MultiLegsEntry = nothing;
export const Churning = nothing;
export const ActiveChurning = nothing;

/** The rule that the list hands to the form, to be changed. */
interface RuleInEdit<Rule> {
  rule: Rule | null;
  setRule: (rule: Rule | null) => void;
}

export const Calendar = (_: RuleInEdit<CalendarRule>) => null;
export const ActiveCalendar = (_: Pick<RuleInEdit<CalendarRule>, 'setRule'>) => null;
export const Ratio = (_: RuleInEdit<RatioRule>) => null;
export const ActiveRatio = (_: Pick<RuleInEdit<RatioRule>, 'setRule'>) => null;
