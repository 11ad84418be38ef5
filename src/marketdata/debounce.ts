/**
 * Runs with the last values when nobody has asked for that long, and at the latest after the longest wait: then once
 * more for those who have asked since. Being asked again costs next to nothing: the timer stays and looks again when it
 * is over.
 */
export const debounce = <Values extends unknown[]>(
  run: (...values: Values) => void,
  delay: number,
  longest = Number.POSITIVE_INFINITY,
) => {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let due = 0;
  let latest = 0;
  let last: Values;
  const look = () => {
    const now = performance.now();
    const isQuiet = now >= due;
    const isOver = now >= latest;
    if (isOver) latest = now + longest;
    timer = isQuiet ? undefined : setTimeout(look, Math.min(due, latest) - now);
    if (isQuiet || isOver) run(...last);
  };
  return {
    ask: (...values: Values): void => {
      const now = performance.now();
      last = values;
      due = now + delay;
      if (timer) return;
      latest = now + longest;
      timer = setTimeout(look, delay);
    },
    cancel: (): void => {
      clearTimeout(timer);
      timer = undefined;
    },
  };
};
