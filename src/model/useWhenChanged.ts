import { type DependencyList, type EffectCallback, useEffect } from 'react';

/**
 * Runs the effect at the first drawing and whenever one of the values has changed, and only then. They are its
 * occasion, not what it reads: it sees everything as it was drawn at that moment.
 */
export const useWhenChanged = (values: DependencyList, effect: EffectCallback, useTiming = useEffect): void =>
  useTiming(effect, values);
