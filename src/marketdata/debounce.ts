/**
 * Runs once, with the last values, when nobody has asked for that long. Being asked again costs next to nothing: the
 * timer stays and looks again when it is over.
 */
export const debounce = <Values extends unknown[]>(run: (...values: Values) => void, delay: number) => {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let due = 0;
  let last: Values;
  const look = () => {
    const rest = due - performance.now();
    timer = rest > 0 ? setTimeout(look, rest) : undefined;
    if (!timer) run(...last);
  };
  return {
    ask: (...values: Values): void => {
      last = values;
      due = performance.now() + delay;
      timer ??= setTimeout(look, delay);
    },
    cancel: (): void => {
      clearTimeout(timer);
      timer = undefined;
    },
  };
};
