import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings, followClock } from '../../model';
import { choosePool } from './choosePool';
import { generateTweetCaption } from './tweetCaptionTemplates';

const files = import.meta.glob<Record<string, string[]>>(['./pools/*.ts', '!./pools/times.ts'], {
  eager: true,
});
const pools: Record<string, string[]> = Object.assign({}, ...Object.values(files));
const [MONDAY, TUESDAY, THURSDAY] = [1, 2, 4];

const withFooter = (xAccountHandle: string, xHashtag = '') =>
  applyDeploymentSettings({ app: { xAccountHandle, xHashtag } } as DeploymentSettings);

beforeEach(() => withFooter('@desk', '#Desk'));
afterEach(() => {
  vi.restoreAllMocks();
  followClock();
});

it('has only captions that can stand in a public post', () => {
  for (const caption of Object.values(pools).flat()) {
    expect(caption.length, caption).toBeLessThanOrEqual(128);
    expect(caption).toMatch(/^[ -~]+[.!] (\p{Extended_Pictographic}\uFE0F?){2,4}$/u);
    expect(caption.replace(/100%|#1\b/g, '')).not.toMatch(/[@#₹\d]|https?:|www\./);
  }
});

it.each([
  [undefined, undefined, undefined, TUESDAY, 'rangeBound'],
  [25_000, 0, 0, MONDAY, 'massiveProfit'],
  [15_001, 40_000, 0, MONDAY, 'massiveProfit'],
  [15_000, 40_000, 0, MONDAY, 'largeProfit'],
  [8500, 10_000, -9000, MONDAY, 'trendDay'],
  [8500, 10_001, 0, THURSDAY, 'expiryDay'],
  [8500, 10_001, 0, MONDAY, 'profit'],
  [1000, 5000, -251, MONDAY, 'recovery'],
  [1000, 5000, -250, MONDAY, 'gaveBackProfit'],
  [1500, 5000, 0, MONDAY, 'moderateProfit'],
  [-600, 5500, -3000, MONDAY, 'profitToLoss'],
  [-500, 5500, -3000, MONDAY, 'volatileDay'],
  [0, 1000, -500, TUESDAY, 'rangeBound'],
  [3500, 3600, 0, TUESDAY, 'expiryDay'],
  [-1000, 0, -1500, TUESDAY, 'loss'],
  [-200, 100, -300, TUESDAY, 'flat'],
  [Number.NaN, 100, 0, TUESDAY, 'flat'],
])('takes %s with a high of %s and a low of %s on weekday %s as %s', (current, high, low, weekday, name) => {
  expect(choosePool({ current, high, low }, weekday)).toBe(pools[`${name}Captions`]);
});

it('writes the figures under a caption of the day on the program’s clock', () => {
  followClock({ time: new Date('2026-08-11T12:00:00').getTime(), at: Date.now(), rate: 0 });
  vi.spyOn(Math, 'random').mockReturnValue(0.99999);
  const highTime = Date.parse('2026-08-11T09:05:10Z') / 1000;
  const post = generateTweetCaption({ current: 9000.5, high: 12_000.891, low: -0.004, highTime, lowTime: 0 });
  expect(post.split('\n')).toEqual([
    pools.expiryDayCaptions!.at(-1),
    '',
    '💰 MTM : +₹9,000.5',
    '🚀 High: +₹12,000.89 (02:35:10 PM)',
    '🔻 Low : -₹0 (-)',
    '',
    '@desk #Desk #Trading #Options',
  ]);
  withFooter('');
  expect(generateTweetCaption({})).toMatch(/MTM : ₹0\n.*\n.*₹0 \(-\)\n\n#Trading #Options$/);
});

it('shortens a post of more than 280 units', () => {
  vi.spyOn(Math, 'random').mockReturnValue(0);
  withFooter('@');
  const handle = '@'.repeat(281 - generateTweetCaption({}).length);
  withFooter(handle);
  expect(generateTweetCaption({})).toHaveLength(280);
  withFooter(`${handle}x`);
  const lines = generateTweetCaption({}).split('\n');
  expect(lines[0]).toBe(`${pools.rangeBoundCaptions![0]!.slice(0, 75)}...`);
  expect(lines.slice(3, 5)).toEqual(['🚀 High: ₹0', '🔻 Low : ₹0']);
});

it('does not cut an emoji in half', () => {
  const pool = pools.profitCaptions!;
  const place = pool.findIndex((caption) => caption.codePointAt(74)! > 0xffff);
  vi.spyOn(Math, 'random').mockReturnValue((place + 0.5) / pool.length);
  followClock({ time: new Date('2026-08-10T12:00:00').getTime(), at: Date.now(), rate: 0 });
  withFooter('@'.repeat(280));
  expect(generateTweetCaption({ current: 8500, high: 12_000 }).split('\n')[0]).toBe(
    `${pool[place]!.slice(0, 74)}...`,
  );
});
