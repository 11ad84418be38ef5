import type { StraddleRule, StrangleRule } from './records';

type Values<Rule, Strikes extends keyof Rule> = Omit<Rule, Strikes>;

/** Gives the rules at these strikes the new values, or appends a new rule when there is none. */
const merge = <Rule extends object>(
  rules: readonly Rule[],
  strikes: Partial<Rule>,
  values: Partial<Rule>,
): Rule[] => {
  const isMeant = (rule: Rule) =>
    (Object.keys(strikes) as (keyof Rule)[]).every((name) => rule[name] === strikes[name]);
  return rules.some(isMeant)
    ? rules.map((rule) => (isMeant(rule) ? { ...rule, ...values } : rule))
    : [...rules, { ...values, ...strikes } as Rule];
};

export const mergeStraddleRule = (
  form: { rollingStraddleStrike: string },
  rules: readonly StraddleRule[],
  values: Values<StraddleRule, 'strike'>,
): StraddleRule[] => merge(rules, { strike: form.rollingStraddleStrike }, values);

export const mergeStrangleRule = (
  form: { ceRollingStrangleStrike: string; peRollingStrangleStrike: string },
  rules: readonly StrangleRule[],
  values: Values<StrangleRule, 'ceStrike' | 'peStrike'>,
): StrangleRule[] =>
  merge(rules, { ceStrike: form.ceRollingStrangleStrike, peStrike: form.peRollingStrangleStrike }, values);
