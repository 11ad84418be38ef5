const SHORTEST_MS = 10_000;
const LONGEST_MS = 60_000;

/** Whoever gives up each time just before a slow server answers never gets through. */
const longer = (milliseconds: number): number => Math.min(2 * milliseconds, LONGEST_MS);

/** How long the next attempt to get prices may take: twice as long after each one that has failed. */
export const createPatience = () => {
  let milliseconds = SHORTEST_MS;
  return async <Answer>(attempt: (milliseconds: number) => Promise<Answer>): Promise<Answer> => {
    try {
      const answer = await attempt(milliseconds);
      milliseconds = SHORTEST_MS;
      return answer;
    } catch (failure) {
      milliseconds = longer(milliseconds);
      throw failure;
    }
  };
};

/** Watches a line's attempts to connect, of which there is one at a time. */
export const watchAttempts = () => {
  let milliseconds = SHORTEST_MS;
  let overdue: ReturnType<typeof setTimeout> | undefined;
  const ended = () => clearTimeout(overdue);
  return {
    /** Without an answer in time the attempt has failed. The next one may take twice as long. */
    begun: (giveUp: () => void): void => {
      ended();
      overdue = setTimeout(() => {
        milliseconds = longer(milliseconds);
        giveUp();
      }, milliseconds);
    },
    succeeded: (): void => {
      ended();
      milliseconds = SHORTEST_MS;
    },
    ended,
  };
};
