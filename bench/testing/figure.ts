/** One line of the benchmark. Every exported function of a file in bench/ resolves to a list of them. */
export interface Figure {
  /** What was measured, and over what, in words. */
  name: string;
  value: number;
  /** "x" is a ratio over the barest way to do the same. */
  unit: 'x' | 'ms' | 'µs' | '/s' | '%';
  /** The aim, where there is one. */
  atMost?: number;
  atLeast?: number;
}

export const median = (values: number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
