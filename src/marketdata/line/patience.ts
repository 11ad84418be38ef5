const SHORTEST_MS = 10_000;
const LONGEST_MS = 60_000;

/**
 * How long the next login for prices may take. Whoever gives up each time just before a slow server answers never gets
 * prices, so it doubles with each attempt that has failed.
 */
export const createPatience = () => {
  let milliseconds = SHORTEST_MS;
  return async <Answer>(logIn: (milliseconds: number) => Promise<Answer>): Promise<Answer> => {
    try {
      const answer = await logIn(milliseconds);
      milliseconds = SHORTEST_MS;
      return answer;
    } catch (failure) {
      milliseconds = Math.min(2 * milliseconds, LONGEST_MS);
      throw failure;
    }
  };
};
