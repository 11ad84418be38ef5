import type { UserSettings } from '../../../model';
import type { Dice } from '../common/dice';

/** What a trader may choose in place of what a setting is at first. */
export type Choices = { readonly [Key in keyof UserSettings]: readonly UserSettings[Key][] };

/** On a given day most settings are as they were at first. */
export const drawChanges = ({ pick, between }: Dice, choices: Choices): UserSettings => {
  const names = Object.keys(choices) as (keyof UserSettings)[];
  const changed = Array.from({ length: between(2, 3) }, () => pick(names));
  return Object.fromEntries(changed.map((name) => [name, pick<unknown>(choices[name]!)]));
};
