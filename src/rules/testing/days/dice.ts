import { seededRandom } from '../../../../sandbox/random';

export const diceOf = (seed: number) => {
  const random = seededRandom(Math.imul(seed, 0x9e3779b1));
  return {
    chance: (share: number) => random() < share,
    between: (least: number, most: number) => Math.round(least + random() * (most - least)),
    pick: <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!,
  };
};

export type Dice = ReturnType<typeof diceOf>;
