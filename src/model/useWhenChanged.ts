import { type DependencyList, type EffectCallback, useEffect } from 'react';

/**
 * Runs the effect at the first drawing and whenever one of the values has changed, and only then. The effect may also
 * read other values, and sees them as they were at that drawing.
 */
export const useWhenChanged = (values: DependencyList, effect: EffectCallback, useTiming = useEffect): void =>
  useTiming(effect, values);
