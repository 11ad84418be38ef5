import { BrokersAlias, type UserSettings } from '../../../model';
import { LIVE_KINDS } from '../../../orderupdates/testing/liveAccounts';
import { diceFor } from '../common/dice';
import { drawOwnSettings, farLevels } from '../common/ownSettings';
import { drawHabit } from '../scenes/habits';
import { ADDRESSES } from './addresses';
import { faults } from './faults';
import { type Guard, guards, widerGuards } from './guards';

const names = Object.keys(faults).filter((name) => {
  const { isHang, isLogin, isOnPaper } = faults[name]!;
  return !isHang && !isLogin && !isOnPaper;
});
const firstNames = names.filter((name) => !faults[name]!.isSecond);
const paperNames = Object.keys(faults).filter((name) => faults[name]!.isOnPaper);
const hangs = Object.keys(faults).filter((name) => faults[name]!.isHang);
const logins = Object.keys(faults).filter((name) => faults[name]!.isLogin);

interface Course {
  seed: number;
  fault: string;
  kind: BrokersAlias;
  family?: BrokersAlias;
  passesAfter: number;
}

interface LaterFault {
  fault: string;
  after: number;
}

/** Twists were added later. They have dice of their own, so that the other lives stay as they were. */
const drawTwists = ({ seed, fault, passesAfter, kind, family }: Course) => {
  const { pick, chance, between } = diceFor('twists', seed);
  const canJoin = (name: string) =>
    name !== fault &&
    (faults[name]!.kinds ?? LIVE_KINDS).includes(kind) &&
    (family || !faults[name]!.atFamily);
  const later: LaterFault[] = [];
  if (chance(0.4)) {
    later.push({ fault: pick(names.filter(canJoin)), after: between(0, 15) * 1000 });
    // The page goes while the exit is on its way.
    const after = passesAfter + between(2, 50) * 100;
    if (chance(0.5)) later.push({ fault: 'nothing but a reload', after });
  }
  return { later, ...(family && chance(0.3) && { guard: 'own limit' as const }) };
};

const drawHang = ({ seed, family }: Course): LaterFault[] => {
  const { pick, chance } = diceFor('hangs', seed);
  const canJoin = (name: string) => family || !faults[name]!.atFamily;
  return chance(0.15) ? [{ fault: pick(hangs.filter(canJoin)), after: 0 }] : [];
};

/** The page is loaded anew shortly before the market passes the level, or after that. */
const drawLogin = ({ seed, kind, passesAfter }: Course): LaterFault[] => {
  const { pick, chance, between } = diceFor('logins', seed);
  const possible = logins.filter((name) => faults[name]!.kinds!.includes(kind));
  if (possible.length === 0 || !chance(0.15)) return [];
  return [{ fault: pick(possible), after: Math.max(0, passesAfter + between(-40, 10) * 100) }];
};

/** Only XTS keeps stop losses itself. */
const drawsStopsAtBroker = ({ seed, kind }: Course) =>
  kind === BrokersAlias.XTS && diceFor('stops', seed).chance(0.5);

/** Draws another guard. The page may go while the guard's exit is owed. */
const drawWider = ({ seed, fault, passesAfter }: Course) => {
  const { pick, chance, between } = diceFor('widerLives', seed);
  if (chance(0.6)) return;
  const reload = { fault: 'nothing but a reload', after: passesAfter + between(1, 40) * 100 };
  const refusal = { fault: pick(['orders are refused', 'orders hang and are refused']), after: 0 };
  // A scheduled exit ends with its page.
  const canGuard = (guard: Guard) => guard !== 'schedule' || !faults[fault]!.atReload;
  const wider = {
    ...(chance(0.6) && { guard: pick(widerGuards.filter(canGuard)) }),
    later: chance(0.5) ? [refusal, reload] : [],
  };
  if (!chance(0.3)) return wider;
  const paperFault = { fault: pick(paperNames), after: 0 };
  return { guard: pick(guards), ...wider, isPaper: true, later: [paperFault, ...wider.later.slice(1)] };
};

/** In a third of the lives the trader has changed a few settings. These have dice of their own, as above. */
const drawSettings = ({ seed, kind, family, isPaper }: Course & { isPaper: boolean }): UserSettings => {
  const dice = diceFor('own settings of lives', seed);
  if (!dice.chance(0.35)) return {};
  return drawOwnSettings(dice, {
    except: [
      // The trader has carried his position overnight: "Day Wise" hides it, and leaves it alone.
      'position filter',
      // With this setting, only the family trades.
      ...(family && !isPaper ? [] : (['primary without orders'] as const)),
      // Each life draws its stop orders itself.
      'stops at the broker',
      ...(kind === BrokersAlias.XTS ? [] : (['time in force'] as const)),
    ],
    // The market must pass only the life's own guard, and that has to close all that is left.
    at: { ...farLevels, sl_quantity: '1 E', target_quantity: '1 E' },
  });
};

/** The seed gives every fault its turn; all else is drawn. */
export const drawLife = (seed: number) => {
  const { pick, chance, between } = diceFor('course', seed);
  const fault = firstNames[seed % firstNames.length]!;
  const kinds = faults[fault]!.kinds ?? LIVE_KINDS;
  const kind = kinds.includes(BrokersAlias.XTS) && chance(0.3) ? BrokersAlias.XTS : pick(kinds);
  const family = faults[fault]!.atFamily || chance(0.4) ? pick(LIVE_KINDS) : undefined;
  const life = {
    seed,
    fault,
    kind,
    family,
    guard: pick(guards) as Guard,
    lots: between(1, 3),
    /** How long the outside is at fault, and after how much of that the market passes the level. */
    lasts: between(15, 60) * 1000,
    passesAfter: between(0, 12) * 1000,
    /** The screen that the pages load last. */
    lateScreen: diceFor('screens', seed).pick(['Dashboard', 'FamilyActions'] as const),
    start: diceFor('starts', seed).pick(ADDRESSES),
    habit: drawHabit(seed),
  };
  const { later, ...twists } = drawTwists(life);
  const wider = drawWider(life);
  const course = {
    ...life,
    ...twists,
    areStopsAtBroker: !wider && drawsStopsAtBroker(life),
    isPaper: false,
    ...wider,
    later: [...later, ...drawHang(life), ...drawLogin(life), ...(wider?.later ?? [])],
  };
  return { ...course, own: drawSettings(course) };
};
export type LifePlan = ReturnType<typeof drawLife>;
