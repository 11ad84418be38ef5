import { type PositionsStoryRow, positionsStoryKey } from '../../../model';
import { type Desk, isTurned } from './deeds';
import type { DayDesk } from './desk';
import { diary } from './diary';
import { diceOfAct } from './dice';
import type { DayMarket } from './market';

const isOpen = ({ netQuantity, instrument, tradingSymbol }: PositionsStoryRow) =>
  netQuantity !== 0 && instrument === 'NIFTY' && !isTurned(tradingSymbol, netQuantity);

/** Who sits at the desk: he does what he is told with what the page shows him. */
export const seatTrader = (
  { page, saveSettings }: DayDesk,
  { spot, price }: DayMarket,
  { closeAtBroker, followStop }: Pick<Desk, 'closeAtBroker' | 'followStop'>,
  seed: number,
) => {
  let acts = 0;
  return async <Answer>(name: string, deed: (desk: Desk) => Answer) => {
    const dice = diceOfAct(++acts, seed);
    const { cache, hands, run } = page();
    const accountId = hands.store.primaryBroker.id;
    const positions = cache.getQueryData(positionsStoryKey(accountId))?.data ?? [];
    const view = { cache, accountId, positions, row: dice.pick(positions.filter(isOpen)) };
    const prices = { spot: spot(), atm: Math.round(spot() / 50) * 50, price };
    const answer = await run(() =>
      deed({ ...dice, ...hands, ...view, ...prices, closeAtBroker, followStop, saveSettings }),
    );
    diary.note(`trader: ${name} ${JSON.stringify(answer) ?? ''}`);
    return answer;
  };
};
