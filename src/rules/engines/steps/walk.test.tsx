// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Sandbox, startSandbox, type TradingAccount } from '../../../../sandbox';
import { seededRandom } from '../../../../sandbox/random';
import { Refusal } from '../../../../sandbox/refusal';
import type { FlowResult, OrderLeg } from '../../../execution';
import { atmValuesKey, writeQuote } from '../../../marketdata';
import {
  brokerAccountsKey,
  indexContractExpirationsKey,
  pause,
  positionsStoryKey,
  primaryBrokerKey,
} from '../../../model';
import { cancelOrder, writeSlTarget } from '../../../orderupdates/page';
import { InteractiveTestWorker } from '../../../orderupdates/testing/port';
import type { PairRule, PremiumRule, PremiumRuleLeg } from '../../records';
import { useCalendar, useChurning, usePairRules, useRatio } from '../../ruleEntries';
import { pairRules } from '../../ruleLists';
import { openRulesPage } from '../../testing/rulesPage';
import { pairRuleOf, premiumLegOf, premiumRuleOf } from '../../testing/steppingRules';
import { runPairPass } from '../pair/pairEngine';
import { runPremiumPass } from '../premium/premiumEngine';
import { premiumKinds } from '../premium/premiumKinds';
import { type LegsPage, useLegsPage } from './legsPage';

// A whole day takes its time.
vi.setConfig({ testTimeout: 600_000 });

await vi.hoisted(() => import('../../../marketdata/testing/nodeSockets'));

/** An account whose broker answers no order. */
const silent = vi.hoisted(() => ({ id: 0 }));
vi.mock('../../../execution/placement/send/sendOrder', async (original) => {
  const { sendOrder } = await original<typeof import('../../../execution/placement/send/sendOrder')>();
  const send: typeof sendOrder = (request, account, ...rest) =>
    account.id === silent.id ? new Promise(() => {}) : sendOrder(request, account, ...rest);
  return { sendOrder: send };
});

const kinds = ['pair', 'churning', 'calendar', 'ratio'] as const;
type Kind = (typeof kinds)[number];

/** Each kind has options of its own. A sold one costs the level of the walk and 20, a bought one 20. */
const sold = {
  pair: 'SENSEX 13AUG2026 CE',
  churning: 'NIFTY 11AUG2026 CE',
  calendar: 'NIFTY 18AUG2026 CE',
  ratio: 'NIFTY 18AUG2026 PE',
};
const bought = { pair: 'NIFTY 11AUG2026 PE', calendar: 'NIFTY 25AUG2026 CE', ratio: 'NIFTY 25AUG2026 PE' };
const optionsOf = (kind: Kind) => (kind === 'churning' ? [sold[kind]] : [sold[kind], bought[kind]]);

const legsOf = (kind: Kind, ...legs: Partial<PremiumRuleLeg>[]) =>
  optionsOf(kind).map((option, place) =>
    premiumLegOf({ tradingSymbol: `${option} 0`, orderSide: place ? 'BUY' : 'SELL', ...legs[place] }),
  );

/** All rules enter at a level of about 100, step by 10, and leave at 70 and 150. */
const newRule = {
  pair: () => pairRuleOf({ predictedAtm: 300, entryPrice: '100', average: '10', target: '70', sl: '150' }),
  churning: () =>
    premiumRuleOf({
      formData: legsOf('churning'),
      entryPrice: 120,
      target: 90,
      stopLoss: 170,
      multiplier: 1,
      lotSize: 65,
    }),
  calendar: () => premiumRuleOf({ formData: legsOf('calendar', {}, { qty: 100 }), multiplier: 100 }),
  ratio: () =>
    premiumRuleOf({
      formData: legsOf('ratio', { ratio: '2', qty: 260 }, { ratio: '1', qty: 130 }),
      ...{ entryPrice: 220, average: 20, target: 160, stopLoss: 320, multiplier: 1 },
    }),
};

/** Units of the sold leg that a record stands for. */
const recorded = (kind: Kind, rule: PairRule & PremiumRule): number => {
  if (!rule.isEntryDone) return 0;
  const steps = rule.averageCount ?? rule.avarageCount ?? 0;
  const [entry, step] = {
    pair: [80, 40],
    churning: [rule.entryQuantity, 65],
    calendar: [130, 65],
    ratio: [260, 130],
  }[kind];
  return entry! + steps * step!;
};

interface Batch {
  kind: Kind;
  message: string;
  orders: OrderLeg[];

  answer: Promise<FlowResult>;
}

let sandbox: Sandbox;
let client: TradingAccount;
let page: Awaited<ReturnType<typeof openRulesPage>>;
let legsPage: LegsPage;
let batches: Batch[];

const Engines = () => {
  legsPage = useLegsPage();
  usePairRules();
  useChurning();
  useCalendar();
  useRatio();
  return null;
};
const openPage = async (family?: TradingAccount[]) => {
  page = await openRulesPage(sandbox, client, {
    settings: { isNetWise: 1, quantity_mode: 0 },
    family,
    children: <Engines />,
  });
};
const listOf = (kind: Kind) =>
  (kind === 'pair' ? pairRules : premiumKinds[kind].list) as typeof premiumKinds.ratio.list;
const ruleOf = (kind: Kind) => listOf(kind).read(page.cache)[0] as (PairRule & PremiumRule) | undefined;
const unitsRecorded = (kind: Kind) => {
  const rule = ruleOf(kind);
  return rule ? recorded(kind, rule) : 0;
};
const heldBy = (kind: Kind) =>
  Object.entries(client.holdings()).filter(
    ([symbol]) => !symbol.endsWith('25000') && optionsOf(kind).some((option) => symbol.startsWith(option)),
  );
const allAnswered = () =>
  Promise.all(batches.map(({ answer }) => answer)).then(() => new Promise((done) => setTimeout(done)));

/** What a broker has refused is sent again after a while. */
const exitsPaid = () => vi.waitUntil(() => kinds.every((kind) => !ruleOf(kind)?.mark.isExiting));

const runFrame = async (level: number, atmPrice: number) => {
  const { cache } = page;
  for (const { symbol, ids } of sandbox.market.contracts.filter(
    (each) => Math.abs(each.strike - 24_500) <= 50,
  )) {
    const option = symbol.replace(/ \d+$/, '');
    writeQuote(cache, Number(ids.xts), Object.values(sold).includes(option) ? level + 20 : 20);
  }
  cache.setQueryData(atmValuesKey, {
    NIFTY: { atmValue: 300, atmPrice, expiryDate: '11AUG2026' },
    SENSEX: { atmValue: level, atmPrice: 80_000, expiryDate: '13AUG2026' },
  });
  for (const kind of kinds) {
    const send: LegsPage['send'] = (batch) => {
      const answer = legsPage.send(batch);
      batches.push({ kind, answer, orders: batch.orders, message: String(batch.logContext.message) });
      return answer;
    };
    const own = { ...legsPage, send, priceLegs: () => {} };
    if (kind === 'pair') runPairPass(own);
    else await runPremiumPass(own, premiumKinds[kind]);
  }
};

const unitsOf = (orders: [option: string, units: number][]) => {
  const sums = new Map<string, number>();
  for (const [option, units] of orders) sums.set(option, units + (sums.get(option) ?? 0));
  return sums;
};

const ROUNDS = 90;
const FRAMES = 3;

/** Rounds of a few frames, between which no order is answered. A rule that has ended is set anew. */
const walk = async (watch: {
  round?: (round: number) => void;
  frame?: (level: number) => () => void;
  recover?: () => void;
  settled: () => Promise<void>;
}) => {
  const random = seededRandom(7);
  let level = 90;
  for (let round = 0; round < ROUNDS; round++) {
    if (round % 20 === 19) {
      dispatchEvent(new Event('pagehide'));
      page.close();
      await openPage();
    }
    for (const kind of kinds) if (!ruleOf(kind)) listOf(kind).add(page.cache, newRule[kind]() as PremiumRule);
    watch.round?.(round);
    for (let frame = 0; frame < FRAMES; frame++) {
      const isGap = random() < 0.1;
      level = isGap ? 55 + 110 * random() : level + 24 * (random() - 0.5) + (115 - level) / 10;
      const after = watch.frame?.(level);
      await runFrame(level, random() < 0.5 ? 24_500 : 24_550);
      after?.();
    }
    await allAnswered();
    watch.recover?.();
    await exitsPaid();
    await watch.settled();
  }
};

beforeEach(async () => {
  vi.stubGlobal('Worker', InteractiveTestWorker);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  localStorage.clear();
  batches = [];
  sandbox = await startSandbox();
  client = sandbox.exchange.open('xts');
  client.carry(sandbox.market.contract('NIFTY 11AUG2026 CE 25000')!, 65, 1);
  await openPage();
  await vi.waitUntil(() => page.cache.getQueryData(indexContractExpirationsKey));
});
afterEach(async () => {
  silent.id = 0;
  page.close();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

test('through every step, gaps and reloads the broker holds what the records say, and nothing after an exit', async () => {
  await walk({
    settled: async () => {
      for (const kind of kinds) {
        const units = unitsRecorded(kind);
        const held = heldBy(kind);
        expect(held, kind).toHaveLength(units ? optionsOf(kind).length : 0);
        if (units)
          expect(
            held.map(([, size]) => size),
            kind,
          ).toContain(-units);
      }
    },
  });
  for (const kind of kinds) {
    const steps = new Set(batches.filter((batch) => batch.kind === kind).map(({ message }) => message));
    expect(steps.size, kind).toBe(5);
  }
});

test('with slow, refused, unclear and rejected orders a record counts each step that was not refused, once', async () => {
  const on = 'POST /xts/interactive/orders';
  const troubles = [
    () => sandbox.faults.set('xts', { kind: 'late', on, delay: 30 }),
    () => sandbox.faults.set('xts', { kind: 'refuse', on }),
    () => sandbox.faults.set('xts', { kind: 'dropReply', on }),
    () => Object.assign(client, { rejects: () => 'Margin exceeds' }),
  ];
  const counted = { pair: 0, churning: 0, calendar: 0, ratio: 0 };
  const results = new Set<FlowResult>();
  let seen = 0;
  let stoppedWhileWaiting = 0;

  await walk({
    round: (round) => void troubles[round % troubles.length]!(),
    recover: () => {
      sandbox.faults.clear();
      client.rejects = undefined;
    },
    frame: (level) => {
      const stopped = kinds.filter((kind) => level > 150 && ruleOf(kind)?.isEntryDone);
      stoppedWhileWaiting += stopped.filter((kind) => ruleOf(kind)?.mark.isWaiting).length;
      return () => expect(stopped.filter((kind) => ruleOf(kind)?.mark.isExiting === false)).toEqual([]);
    },
    settled: async () => {
      for (const { kind, orders, answer } of batches.slice(seen)) {
        results.add(await answer);
        const { action, netQuantity } = orders[0]!;
        const isOwed = orders.every(({ isExit }) => isExit);
        // An exit that ends a rule closes only what its steps have sent.
        if (orders.every(({ isWhole }) => isWhole)) counted[kind] = 0;
        else if (isOwed || (await answer) !== 'refused')
          counted[kind] += action === 'SELL' ? netQuantity : -netQuantity;
      }
      seen = batches.length;
      for (const kind of kinds) {
        expect(unitsRecorded(kind), kind).toBe(counted[kind]);
      }
    },
  });
  expect([...results].sort()).toEqual(['incomplete', 'refused', 'successful']);
  expect(stoppedWhileWaiting).toBeGreaterThan(0);
  const answers = await Promise.all(batches.map(({ answer }) => answer));
  const isOwed = (orders: OrderLeg[]) => orders.every(({ isExit }) => isExit);
  const taken = batches
    .filter(({ orders }, place) => answers[place] !== 'refused' || isOwed(orders))
    .flatMap(({ orders }) => orders);
  // In units: an exit may leave in several orders, each behind the entry that it closes.
  const ordered = unitsOf(taken.map((leg) => [`${leg.action} ${leg.tradingSymbol}`, leg.netQuantity]));
  const filled = unitsOf(
    client.orders.map(({ side, contract, filledQuantity }) => [`${side} ${contract.symbol}`, filledQuantity]),
  );
  for (const [option, units] of filled) expect(units, option).toBeLessThanOrEqual(ordered.get(option) ?? 0);
});

test('one gap past the stop losses of a position and of its rule leaves every account flat', async () => {
  page.close();
  const family = [sandbox.exchange.open('xts'), sandbox.exchange.open('xts')];
  await openPage(family);
  listOf('calendar').add(page.cache, newRule.calendar() as PremiumRule);
  await runFrame(110, 24_500);
  const shortOf = (account: number) =>
    page.cache
      .getQueryData(positionsStoryKey(account))
      ?.data.find(({ tradingSymbol }) => tradingSymbol === `${sold.calendar} 24500`);
  await vi.waitUntil(() => [1, 2, 3].every(shortOf));

  writeSlTarget(page.cache, 'sl', shortOf(1)!.instrumentId, { value: 1, qty: '1 E' });
  page.tick();
  await runFrame(160, 24_500);
  await allAnswered();
  await vi.waitUntil(() => [1, 2, 3].every((account) => !shortOf(account)?.netQuantity));
  const left = [client, ...family].flatMap((each) => Object.entries(each.holdings()));
  expect(left).toEqual([['NIFTY 11AUG2026 CE 25000', 65]]);
});

test('a silent family broker does not hold back the target of a rule, which is sent once', async () => {
  page.close();
  await openPage([sandbox.exchange.open('xts')]);
  for (const kind of kinds) listOf(kind).add(page.cache, newRule[kind]() as PremiumRule);
  silent.id = 2;
  const openLegs = () => Object.keys(client.holdings()).length - 1;
  await runFrame(110, 24_500);
  await vi.waitUntil(() => openLegs() === kinds.flatMap(optionsOf).length);

  const isFlat = async () => {
    await runFrame(65, 24_500);
    return openLegs() === 0;
  };
  await vi.waitUntil(isFlat, { timeout: 5000, interval: 100 });
  await runFrame(65, 24_500);
  const targets = batches.flatMap(({ kind, message }) => (message.includes('target') ? kind : []));
  expect(targets.sort()).toEqual([...kinds].sort());
});

test.each([
  { step: 'stop loss', passed: 170, before: 170 },
  { step: 'target', passed: 65, before: 95 },
])('a $step that the primary alone refuses stays until its positions are closed', async (turn) => {
  page.close();
  const family = sandbox.exchange.open('xts');
  await openPage([family]);
  for (const kind of kinds) listOf(kind).add(page.cache, newRule[kind]() as PremiumRule);
  const openLegs = (account: TradingAccount) =>
    Object.keys(account.holdings()).filter((symbol) => !symbol.endsWith('25000')).length;
  await runFrame(110, 24_500);
  await vi.waitUntil(() => openLegs(client) === 7 && openLegs(family) === 7);
  await allAnswered();

  const refusal = vi.spyOn(client, 'place').mockImplementation(() => {
    throw new Refusal('Invalid Token');
  });
  await runFrame(turn.passed, 24_500);
  await vi.waitUntil(() => openLegs(family) === 0);
  await allAnswered();
  expect(openLegs(client)).toBe(7);
  refusal.mockRestore();
  const isFlat = async () => {
    await runFrame(turn.before, 24_500);
    await runFrame(turn.passed, 24_500);
    return openLegs(client) === 0;
  };
  await vi.waitUntil(isFlat, { timeout: 10_000, interval: 200 });
  expect(openLegs(family)).toBe(0);
  await exitsPaid();
  expect(kinds.filter((kind) => ruleOf(kind)?.isEntryDone)).toEqual([]);
});

test('the stop loss of a rule leaves nothing of what it had booked in vain', async () => {
  for (const kind of kinds) listOf(kind).add(page.cache, newRule[kind]() as PremiumRule);
  const step = async (level: number) => {
    await runFrame(level, 24_500);
    await allAnswered();
  };
  await step(111);
  await step(111);
  const refusal = vi.spyOn(client, 'place').mockImplementation(() => {
    throw new Refusal('Invalid Token');
  });
  await step(99);
  refusal.mockRestore();
  const last = new Map(batches.map(({ kind, message }) => [kind, message]));
  expect([...last.values()].filter((message) => !/book/i.test(message))).toEqual([]);

  await step(170);
  await vi.waitUntil(() => kinds.flatMap(heldBy).length === 0, { timeout: 10_000 });
  await vi.waitUntil(() => kinds.every((kind) => !ruleOf(kind)), { timeout: 10_000 });
});

test('an entry that every broker rejects leaves the rule waiting, but not one that a family account has made', async () => {
  page.close();
  const family = sandbox.exchange.open('xts');
  await openPage([family]);
  for (const kind of kinds) listOf(kind).add(page.cache, newRule[kind]() as PremiumRule);
  const entered = () => kinds.filter((kind) => ruleOf(kind)?.isEntryDone);
  for (const account of [client, family]) account.rejects = () => 'Margin exceeds';
  await runFrame(110, 24_500);
  expect(entered()).toEqual(kinds);
  await vi.waitUntil(() => entered().length === 0, { timeout: 10_000 });

  // The family account trades one strike further out.
  page.cache.setQueryData(
    brokerAccountsKey,
    (present) =>
      present && {
        ...present,
        data: present.data.map((account) => ({ ...account, copy_to: account.role === 'primary' ? 0 : 1 })),
      },
  );
  family.rejects = undefined;
  await runFrame(95, 24_500);
  await runFrame(110, 24_500);
  const isOver = () => client.orders.filter(({ status }) => status === 'rejected').length >= 2 * 3 * 7;
  await vi.waitUntil(isOver, { timeout: 10_000 });
  await pause(1500);
  expect(entered()).toEqual(kinds);
});

test('a rule does not make an entry again that the trader has cancelled', async () => {
  for (const kind of kinds) listOf(kind).add(page.cache, newRule[kind]() as PremiumRule);
  client.depth = 0;
  await runFrame(110, 24_500);
  await vi.waitUntil(() => client.orders.length === 7, { timeout: 10_000 });
  const primary = page.cache.getQueryData(primaryBrokerKey)!;
  for (const { id } of client.orders) await cancelOrder(primary, String(id), 'trader');
  await vi.waitUntil(() => client.orders.every(({ status }) => status === 'cancelled'), { timeout: 10_000 });
  await pause(1500);
  expect(kinds.filter((kind) => ruleOf(kind)?.isEntryDone)).toEqual(kinds);
});
