/** After so long without a price the computer may have slept, or another page been shown. */
export const SILENCE_MS = 10_000;
const LOOK_EVERY_MS = 1000;

/** When the page last ran, by a clock that also counts a sleep. */
let ranAt = Number.POSITIVE_INFINITY;
/** A moment within the newest sleep. */
let sleptAt = Number.NEGATIVE_INFINITY;

/** Tells one sleep from another. On waking, whoever asks may come before the watch looks. */
export const newestSleep = (): number => (Date.now() - ranAt > SILENCE_MS ? ranAt + SILENCE_MS : sleptAt);

/** Missing prices do not show a sleep: the feed may fail while the brokers work, and the trader goes on. */
export const hasSleptSince = (time: number): boolean => time < newestSleep();

/** A page that has not run for long has slept with the computer. Returns what ends the watch. */
export const watchForSleep = (): (() => void) => {
  const look = () => {
    sleptAt = newestSleep();
    ranAt = Date.now();
  };
  look();
  const timer = setInterval(look, LOOK_EVERY_MS);
  return () => {
    clearInterval(timer);
    ranAt = Number.POSITIVE_INFINITY;
  };
};
