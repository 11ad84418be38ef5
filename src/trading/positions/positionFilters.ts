import { defaultFilters, getExpiryFilterKey, type PositionsStoryRow } from '../../model';
import { type ExpiryFilters, isLegacyExpiryFilterKey } from '../../model/page';

/** Which positions the screen shows. An underlying or expiry without an entry is shown. */
export interface ShownPositions {
  instrumentFilters: Record<string, boolean>;
  /** The keys come from `getExpiryFilterKey`. */
  expiryFilters: ExpiryFilters;
}

/** The contracts that an account holds or has held today, in the order of its positions. */
export interface HeldUnderlying {
  instrument: string;
  expiries: { expiry: string; key: string }[];
}

export const heldUnderlyings = (story: readonly PositionsStoryRow[]): HeldUnderlying[] => {
  const held = new Map<string, Set<string>>();
  for (const { instrument, expiry } of story) {
    const expiries = held.get(instrument) ?? new Set();
    held.set(instrument, expiry ? expiries.add(expiry) : expiries);
  }
  return [...held].map(([instrument, expiries]) => ({
    instrument,
    expiries: [...expiries].sort().map((expiry) => ({ expiry, key: getExpiryFilterKey(instrument, expiry) })),
  }));
};

const keysOf = (held: readonly HeldUnderlying[]): string[] =>
  held.flatMap(({ expiries }) => expiries.map(({ key }) => key));

const setAll = (names: readonly string[], isShown: boolean): Record<string, boolean> =>
  Object.fromEntries(names.map((name) => [name, isShown]));

/** Whether each held expiry has a filter of its own, and no filter has a key of the old form. */
export const isExpiryFilterComplete = (filters: ExpiryFilters, held: readonly HeldUnderlying[]): boolean =>
  keysOf(held).every((key) => key in filters) && !Object.keys(filters).some(isLegacyExpiryFilterKey);

/** Adds each held contract to the filters: as the user has set it, or as shown. */
export const withHeld = (
  { instrumentFilters, expiryFilters }: ShownPositions,
  held: readonly HeldUnderlying[],
): ShownPositions => ({
  instrumentFilters: {
    ...defaultFilters,
    ...setAll(
      held.map(({ instrument }) => instrument),
      true,
    ),
    ...instrumentFilters,
  },
  expiryFilters: {
    ...setAll(keysOf(held), true),
    ...Object.fromEntries(Object.entries(expiryFilters).filter(([key]) => !isLegacyExpiryFilterKey(key))),
  },
});

export const showEverything = (held: readonly HeldUnderlying[]): ShownPositions =>
  withHeld({ instrumentFilters: {}, expiryFilters: {} }, held);

/** How a check box stands for several things at once. */
export type BoxState = 'on' | 'off' | 'mixed';

export const stateOfAll = (shown: ShownPositions, held: readonly HeldUnderlying[]): BoxState => {
  const states = [
    ...held.map(({ instrument }) => shown.instrumentFilters[instrument]),
    ...keysOf(held).map((key) => shown.expiryFilters[key]),
  ];
  if (states.every(Boolean)) return 'on';
  return states.some(Boolean) ? 'mixed' : 'off';
};

/** An underlying counts as shown even when none of its expiries is. */
export const stateOfUnderlying = (
  { instrumentFilters, expiryFilters }: ShownPositions,
  { instrument, expiries }: HeldUnderlying,
): BoxState => {
  if (!instrumentFilters[instrument]) return 'off';
  const shown = expiries.filter(({ key }) => expiryFilters[key]).length;
  return shown > 0 && shown < expiries.length ? 'mixed' : 'on';
};

export const switchAll = (shown: ShownPositions, held: readonly HeldUnderlying[]): ShownPositions => {
  const isShown = stateOfAll(shown, held) !== 'on';
  return {
    instrumentFilters: setAll(Object.keys(withHeld(shown, held).instrumentFilters), isShown),
    expiryFilters: { ...shown.expiryFilters, ...setAll(keysOf(held), isShown) },
  };
};

/** Shows or hides an underlying with all its expiries. */
export const switchUnderlying = (shown: ShownPositions, held: HeldUnderlying): ShownPositions => {
  const isShown = !shown.instrumentFilters[held.instrument];
  return {
    instrumentFilters: { ...shown.instrumentFilters, [held.instrument]: isShown },
    expiryFilters: { ...shown.expiryFilters, ...setAll(keysOf([held]), isShown) },
  };
};

export const switchExpiry = (shown: ShownPositions, key: string): ShownPositions => ({
  ...shown,
  expiryFilters: { ...shown.expiryFilters, [key]: !shown.expiryFilters[key] },
});
