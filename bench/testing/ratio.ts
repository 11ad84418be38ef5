const ROUNDS = 400;

/** The time of ours over that of the bare way. Both run in turns, so that nothing else on the machine decides. */
export const ratio = (ours: () => void, bare: () => void): number => {
  const times = { ours: 0, bare: 0 };
  for (let round = -ROUNDS / 4; round < ROUNDS; round++) {
    const both = [
      ['ours', ours],
      ['bare', bare],
    ] as const;
    for (const [name, run] of round % 2 ? both : both.toReversed()) {
      const start = performance.now();
      run();
      if (round >= 0) times[name] += performance.now() - start;
    }
  }
  return times.ours / times.bare;
};
