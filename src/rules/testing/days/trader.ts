import { type PositionsStoryRow, positionsStoryKey } from '../../../model';
import { diary } from '../common/diary';
import { diceOfAct } from '../common/dice';
import { isTurned } from '../common/options';
import type { Desk } from './deeds';
import type { DayDesk } from './desk';
import type { DayMarket } from './market';
import type { DayPage } from './program';

const isOpen = ({ netQuantity, instrument, tradingSymbol }: PositionsStoryRow) =>
  netQuantity !== 0 && instrument === 'NIFTY' && !isTurned(tradingSymbol, netQuantity);

/** The trader does what he is told, with what the page shows him. */
export const seatTrader = (
  { page, within, saveSettings, interval }: DayDesk,
  { spot, price }: DayMarket,
  { closeAtBroker, followStop }: Pick<Desk, 'closeAtBroker' | 'followStop'>,
  seed: number,
) => {
  let acts = 0;
  return async <Answer>(name: string, choose: (deeds: DayPage['deeds']) => (desk: Desk) => Answer) => {
    const dice = diceOfAct(++acts, seed);
    const { hands, deeds } = page();
    const positions = hands.cache.getQueryData(positionsStoryKey(hands.accountId))?.data ?? [];
    const view = { positions, row: dice.pick(positions.filter(isOpen)) };
    const prices = { spot: spot(), interval, atm: Math.round(spot() / interval) * interval, price };
    const desk = { ...dice, ...hands, ...view, ...prices, closeAtBroker, followStop, saveSettings };
    const answer = await within(() => choose(deeds)(desk));
    diary.note(`trader: ${name} ${JSON.stringify(answer) ?? ''}`);
    return answer;
  };
};
