/**
 * Calls `run` once, with the last values, `delay` milliseconds after the last ask. Asking again costs next to nothing:
 * the timer stays and looks again when it is over. While somebody goes on asking, `meanwhile` runs time and again.
 */
export const debounce = <Values extends unknown[]>(
  run: (...values: Values) => void,
  delay: number,
  meanwhile = { every: Number.POSITIVE_INFINITY, run: () => {} },
) => {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let due = 0;
  let next = 0;
  let last: Values;
  const look = () => {
    const now = performance.now();
    timer = undefined;
    if (now >= due) return run(...last);
    const isLate = now >= next;
    if (isLate) next = now + meanwhile.every;
    timer = setTimeout(look, Math.min(due, next) - now);
    if (isLate) meanwhile.run();
  };
  return {
    ask: (...values: Values): void => {
      const now = performance.now();
      last = values;
      due = now + delay;
      if (timer) return;
      next = now + meanwhile.every;
      timer = setTimeout(look, delay);
    },
    cancel: (): void => {
      clearTimeout(timer);
      timer = undefined;
    },
  };
};
