/** Runs once, with the last values, when nobody has asked for that long. */
export const debounce = <Values extends unknown[]>(run: (...values: Values) => void, delay: number) => {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return {
    ask: (...values: Values): void => {
      clearTimeout(timer);
      timer = setTimeout(() => run(...values), delay);
    },
    cancel: () => clearTimeout(timer),
  };
};
