// @vitest-environment jsdom
import { act, fireEvent, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type Sandbox, startSandbox, type TradingAccount } from '../../../sandbox';
import { positionsStoryKey } from '../../model';
import { useInstrumentStoreContext, usePositionStories } from '../../model/page';
import { InteractiveTestWorker } from '../../orderupdates/testing/port';
import { openRulesPage } from '../../rules/testing/rulesPage';
import { OpenPositionPopover } from './OpenPositionPopover';
import type { PositionMode } from './PositionPopover';
import { buildPositionGridRows } from './positionRows';

await vi.hoisted(() => import('../../marketdata/testing/nodeSockets'));

const option = (strike: number) => `NIFTY 18AUG2026 CE ${strike}`;

let sandbox: Sandbox;
let primary: TradingAccount;
let double: TradingAccount;
let page: Awaited<ReturnType<typeof openRulesPage>>;

const heldBy = (client: TradingAccount) =>
  Object.fromEntries(
    [...client.positions.values()]
      .filter(({ netQuantity }) => netQuantity !== 0)
      .map(({ contract, netQuantity }) => [contract.strike, netQuantity]),
  );

/** A key on the row of the second account, which holds twice as much. */
const Row = ({ mode }: { mode: PositionMode }) => {
  const [isOpen, setIsOpen] = useState(false);
  const { setPositionBroker, primaryBroker, positionBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(2);
  const [row] = buildPositionGridRows(story?.data ?? [], 'Sold', false);
  return (
    <>
      <button type="button" onClick={() => setPositionBroker({ ...primaryBroker, id: 2 })}>
        Show family
      </button>
      <button type="button" onClick={() => setIsOpen(true)}>
        Key
      </button>
      {isOpen && row && positionBroker.id === 2 && (
        <OpenPositionPopover
          row={row}
          anchor={document.body}
          mode={mode}
          setMode={vi.fn()}
          onExit={vi.fn()}
          onClose={() => setIsOpen(false)}
        />
      )}
    </>
  );
};

beforeEach(async () => {
  vi.stubGlobal('Worker', InteractiveTestWorker);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  sandbox = await startSandbox();
  primary = sandbox.exchange.open('xts');
  double = sandbox.exchange.open('xts');
});
afterEach(async () => {
  page.close();
  await sandbox.stop();
  vi.unstubAllGlobals();
});

interface Scene {
  mode: PositionMode;
  typed: number;
  /** Strikes further out that the family account trades. */
  copyTo: number;
  before: number;
  primaryThen: Record<string, number>;
  doubleThen: Record<string, number>;
}

it.each<Scene>([
  {
    mode: 'buy',
    typed: 130,
    copyTo: 0,
    before: -195,
    primaryThen: { 24500: -130 },
    doubleThen: { 24500: -260 },
  },
  // A press closes no more than the row has, and the other accounts close their share of that.
  { mode: 'buy', typed: 780, copyTo: 0, before: -650, primaryThen: { 24500: -455 }, doubleThen: {} },
  {
    mode: 'moveAway',
    typed: 390,
    copyTo: 1,
    before: -195,
    primaryThen: { 24550: -195 },
    doubleThen: { 24600: -390 },
  },
  { mode: 'moveAway', typed: 390, copyTo: 0, before: 0, primaryThen: {}, doubleThen: { 24550: -390 } },
  // What only the family account holds is closed, or moved, there alone, and no more of it than was typed.
  { mode: 'buy', typed: 65, copyTo: 1, before: 0, primaryThen: {}, doubleThen: { 24550: -325 } },
  {
    mode: 'moveAway',
    typed: 65,
    copyTo: 1,
    before: 0,
    primaryThen: {},
    doubleThen: { 24550: -325, 24600: -65 },
  },
  {
    mode: 'moveAway',
    typed: 390,
    copyTo: 0,
    before: -650,
    primaryThen: { 24500: -455, 24550: -195 },
    doubleThen: { 24550: -390 },
  },
  {
    mode: 'sell',
    typed: 65,
    copyTo: 1,
    before: -195,
    primaryThen: { 24500: -260 },
    doubleThen: { 24550: -520 },
  },
])(
  '$mode $typed at a family account that holds 390, where the primary holds $before',
  async (scene) => {
    const { mode, typed, copyTo, before } = scene;
    if (before) primary.carry(sandbox.market.contract(option(24_500))!, before, 100);
    double.carry(sandbox.market.contract(option(24_500 + copyTo * 50))!, -390, 100);
    page = await openRulesPage(sandbox, primary, {
      settings: { isNetWise: 1 },
      fields: { multiplier: 2, nifty_multiplier: 2, copy_to: copyTo },
      children: <Row mode={mode} />,
      family: [double],
    });
    page.tick();
    await vi.waitUntil(() => page.cache.getQueryData(positionsStoryKey(2))?.data[0]?.netQuantity === -390);
    fireEvent.click(screen.getByText('Show family'));
    fireEvent.click(screen.getByText('Key'));
    fireEvent.change(await screen.findByRole('spinbutton'), { target: { value: String(typed) } });
    await act(async () => fireEvent.click(screen.getByRole('button', { name: 'Place order' })));
    const outcome = [scene.primaryThen, scene.doubleThen];
    await expect.poll(() => [heldBy(primary), heldBy(double)], { timeout: 10_000 }).toEqual(outcome);
  },
  20_000,
);
