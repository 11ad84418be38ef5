import { seededRandom } from '../../../../sandbox/random';

/** What is drawn for a day. Each use has dice of its own, so that one more draw leaves the other uses as they were. */
const uses = {
  accounts: 1,
  settings: 2,
  hands: 3,
  rules: 4,
  lines: 5,
  course: 6,
  readings: 7,
  calm: 8,
  market: 10,
  path: 20,
  cuts: 30,
  weather: 40,
  sound: 50,
  // With this number the lives that CI runs stay as they were.
  twists: 2631,
  hangs: 2640,
  logins: 2670,
  stops: 2647,
  refusals: 70,
  // With this number the scenes that CI runs stay as they were.
  'twists of refusals': 15797,
  cutOffs: 80,
  'next levels': 81,
  screens: 90,
  starts: 100,
  paper: 110,
  turns: 120,
  // With these numbers the days and lives that CI runs stay as they were.
  wider: 38_584,
  widerSound: 160,
  'position filter': 752,
  'own settings': 11_423,
  'own settings of a sound day': 619_063,
  'own settings of figures': 2,
  widerLives: 3831,
  'own settings of lives': 1273,
  atOnce: 72,
  'own settings of atOnce': 305,
  habits: 107_913,
  'later habits': 180,
  'slow refusals': 493,
  'own ways': 5426,
  'cut short': 5625,
  mornings: 210,
  standing: 211,
  presses: 220,
  'presses of a day': 221,
  'rolls onto hedges': 222,
  // With these numbers the presses and mornings that CI runs stay as they were.
  'settings of presses': 1_204_063,
  'settings of mornings': 1_074_789,
  'far openings': 240,
  'own settings of refusals': 32_897,
  'own settings of cutOffs': 339,
  breaks: 90,
  'wider breaks': 94,
  sleep: 230,
};

const diceOf = (seed: number) => {
  const random = seededRandom(Math.imul(seed, 0x9e3779b1));
  return {
    chance: (share: number) => random() < share,
    between: (least: number, most: number) => Math.round(least + random() * (most - least)),
    pick: <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!,
  };
};
export type Dice = ReturnType<typeof diceOf>;

export const diceFor = (use: keyof typeof uses, seed: number): Dice => diceOf(seed + uses[use] * 1e6);

/** Each act has dice of its own, so that a fix that changes its draws changes as little as possible of the day. */
export const diceOfAct = (act: number, seed: number): Dice => diceOf(seed * 1000 + act);
