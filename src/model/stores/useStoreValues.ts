import { type Dispatch, type SetStateAction, useMemo, useState } from 'react';

export type Setters<Values> = {
  [Name in keyof Values & string as `set${Capitalize<Name>}`]: Dispatch<SetStateAction<Values[Name]>>;
};

/**
 * The values of a store, each with its setter: `atmPrice` and `setAtmPrice`. `settle` may change further values
 * in the same step.
 */
export const useStoreValues = <Values extends object>(
  initial: () => Values,
  settle = (next: Values, _present: Values): Values => next,
): Values & Setters<Values> => {
  const [values, setValues] = useState(initial);
  const [setters] = useState(() => {
    const setterOf = (name: keyof Values) => (action: SetStateAction<unknown>) =>
      setValues((present) => {
        const next = typeof action === 'function' ? action(present[name]) : action;
        return Object.is(next, present[name]) ? present : settle({ ...present, [name]: next }, present);
      });
    const names = Object.keys(values) as (keyof Values & string)[];
    return Object.fromEntries(
      names.map((name) => [`set${name.charAt(0).toUpperCase()}${name.slice(1)}`, setterOf(name)]),
    ) as Setters<Values>;
  });
  return useMemo(() => ({ ...values, ...setters }), [values, setters]);
};
