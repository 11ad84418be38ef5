import { isDeepStrictEqual } from 'node:util';
import { isTradingTime } from '../../../../sandbox/market/market';
import { type BrokerAccount, clockText, now, storedDisplayRowMultiplier, timeToday } from '../../../model';
import { setLocalStorageData } from '../../../model/page';
import { diary } from '../common/diary';
import { diceFor } from '../common/dice';
import { pass } from '../common/pageLife';
import { LOT } from '../scenes/brokers';
import type { Scene } from '../scenes/scene';
import type { Morning } from './plan';
import { movePremium, mtmOf, premiumOf } from './prices';
import { farStanding, type Left, moreStanding } from './standing';

/** A level that is passed has this long to act, and a rule that goes after a far index. */
const [DUE_MS, FAR_MS] = [20_000, 90_000];

/** Sells at another strike, and closes that when the index has moved, so that the day's result is no longer 0. */
const tradeDay = async ({ act, moveTo, spot }: Scene, { swing }: Morning) => {
  const before = spot();
  const other = 'NIFTY 11AUG2026 CE 24600';
  act((page) => page.sell(other, 6 * LOT));
  await pass(6000);
  moveTo(before + swing);
  await pass(2000);
  act((page) => page.exit(other, 99 * LOT));
  await pass(6000);
  moveTo(before);
  await pass(2000);
};

/** Until the market opens, the brokers list what the day before has brought. */
const listDayBefore = ({ clients, market }: Scene) => {
  const evening = market.day;
  for (const client of clients) {
    const rows = [...client.positions.values()].map((position) => ({ ...position }));
    const readNow = client.readPositions.bind(client);
    client.readPositions = () => {
      const present = readNow();
      return market.day === evening || isTradingTime() ? present : rows;
    };
  }
};

const sleep = async (play: Scene, morning: Morning, left: Left) => {
  const { page, dusk, dawn, night, gap, close, isEarly } = morning;
  const [evening, spot] = [premiumOf(play.market), play.spot()];
  const at = (time: string) => `${dawn}T${time}`;
  // The options keep their price overnight, so that whoever has sold them gains nothing by the night.
  const keepPremium = () => night !== 'the expiry' && movePremium(play.market, evening);
  if (page === 'starts at 09:10' || page === 'starts at 09:20') {
    await play.nextMorning(at(page.slice(-5)), () => {
      play.sleepUntil(dusk.replace('10:00', '15:00'));
      play.moveTo(spot + close);
      play.sleepUntil(at('08:50'));
      keepPremium();
      if (page === 'starts at 09:20') play.moveTo(spot + gap);
    });
  } else {
    play.sleepUntil(at('00:10'));
    await pass(10_000);
    play.sleepUntil(at('08:50'));
    keepPremium();
    await pass(5000);
    play.sleepUntil(at('09:08'));
    if (isEarly) play.moveTo(spot + gap);
    await pass(5000);
    if (page === 'reloads at 09:10') await play.reload();
  }
  if (isTradingTime()) return;
  play.sleepUntil(at('09:14:50'));
  left.atDawn?.();
  await pass(10_000, isTradingTime);
  play.moveTo(spot + gap);
  await pass(2000);
};

/** Runs the day's first seconds and some after its first minute, in which the MTM may be that of the day before. */
const seeOpening = async ({ sleepUntil }: Scene, { dawn }: Morning) => {
  await pass(8000);
  if (now() < timeToday('09:16:05 AM')) sleepUntil(`${dawn}T09:16:05`);
  await pass(3000);
};

/** Follows whether the market has given what was left a reason to act, and whether anybody has traded without one. */
const watch = (play: Scene, left: Left) => {
  const evening = play.market.day;
  const broken = new Set<string>();
  let reach: 'away' | 'near' | 'passed' = 'away';
  const look = () => {
    if (!isTradingTime() || play.market.day === evening) return;
    const beyond = left.beyond();
    if (beyond > left.tolerance) reach = 'passed';
    else if (reach === 'away' && beyond > -left.tolerance) reach = 'near';
  };
  play.market.on('tick', look);
  let isTrader = false;
  for (const client of play.clients)
    client.on('order', ({ side, quantity, contract, triggerPrice }, change) => {
      if (change !== 'new' && change !== 'rejected') return;
      look();
      const order = `${clockText(now())} ${client.clientCode} ${side} ${quantity} ${contract.symbol}`;
      if (!isTradingTime()) broken.add(`ordered while the market is closed: ${order}`);
      else if (reach === 'away' && !isTrader && triggerPrice === 0)
        broken.add(`ordered without a reason: ${order}`);
    });
  return {
    broken,
    /** How far the market has gone. Where it is near the level, a difference in rounding decides. */
    reach: () => reach,
    /** What the trader orders himself needs no reason. */
    byHand: async (deed: () => unknown) => {
      isTrader = true;
      deed();
      await pass(6000);
      isTrader = false;
    },
  };
};

/** Returns what was wrong. */
export const liveMorning = async (play: Scene, morning: Morning): Promise<string[]> => {
  const { far } = morning;
  if (far) {
    play.feeds.xts.subscriptionLimit = far.room;
    setLocalStorageData(storedDisplayRowMultiplier, far.rows);
    await play.reload();
    await pass(5000);
  }
  await tradeDay(play, morning);
  const isTold = play.listen();
  const left: Left = await (far ? farStanding : moreStanding)[morning.standing](
    play,
    diceFor('standing', morning.seed),
  );
  // What acts at once has done so by the evening.
  await pass(left.isRoll ? 15_000 : 3000);
  const holdings = () => play.clients.map((client) => client.holdings());
  let held = holdings();
  const { broken, reach, byHand } = watch(play, left);
  const tell = (what: string) =>
    diary.note(`${what}: ${-left.beyond()} away, MTM ${mtmOf(play.clients[0]!)}`);
  tell(`he leaves a ${morning.standing}`);
  if (morning.areListsOld) listDayBefore(play);
  const endDelay = far && play.slowPrices(far.delay);
  await sleep(play, morning, left);
  tell('the market is open');
  await seeOpening(play, morning);
  endDelay?.();
  const isExpired = morning.night === 'the expiry';
  if (isExpired) {
    await byHand(() => {
      for (const type of ['CE', 'PE'])
        play.act((page) => page.sell(`NIFTY 18AUG2026 ${type} 24500`, 4 * LOT));
    });
    held = holdings();
  }
  for (let step = 0; left.push && step < 60 && reach() !== 'passed'; step++) {
    left.push();
    await pass(700);
  }
  tell('pushed');

  const isOver =
    left.endsWith === 'the day' ||
    (left.endsWith === 'its page' && morning.page !== 'stays') ||
    (isExpired && left.endsWith !== undefined);
  // "Day Wise" hides what was carried overnight; on a page that stayed open, only a moment after the opening.
  const isHidden = morning.settings.isNetWise === 0 && !isExpired && !left.isEntry;
  const isOff = (place: number) =>
    (morning.accounts as Partial<BrokerAccount>[])[place]?.copyTradeStatus === 0;
  const hasStayed = () => isDeepStrictEqual(holdings(), held);
  const hasActed = () =>
    holdings().every((units, place) =>
      isOver || isOff(place)
        ? isDeepStrictEqual(units, held[place])
        : left.hasActed(units, held[place]!, place),
    );
  const isDue = () =>
    ((isHidden || reach() !== 'passed') && hasStayed()) || (reach() !== 'away' && hasActed());
  await pass(far ? FAR_MS : DUE_MS, isDue);
  await pass(5000);
  if (!isDue()) broken.add(`${reach()}: held ${JSON.stringify(held)}, holds ${JSON.stringify(holdings())}`);
  const isNamed = ['ended', 'was not made'].some((words) => isTold(words));
  const hasToHear = left.endsWith === 'its contract' || left.endsWith === 'the day';
  if (isOver && hasToHear && !isNamed) broken.add('ended in silence');
  for (const what of broken) diary.note(what);
  return [...broken];
};
