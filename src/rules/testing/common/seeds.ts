/** SEEDS=1-100 or SEEDS=7,19 replaces the seeds that CI runs. */
export const chosenSeeds = (standard: string): number[] =>
  (process.env.SEEDS ?? standard).split(',').flatMap((range) => {
    const [first = 0, last = first] = range.split('-').map(Number);
    return Array.from({ length: last - first + 1 }, (_, place) => first + place);
  });
