import { enqueueSnackbar } from 'notistack';
import type { OrderLeg } from '../../../execution';
import { quantityOrderedSince } from '../../../execution/page';
import { accountLabel, type InstrumentId, pause, setting } from '../../../model';
import type { TickPage } from '../../ticks/followPositions';
import { storyOf } from '../heldPositions';
import { hasOrdersOut, ordersEnded } from '../ruleOrders';
import { type BandKind, type BandRule, bandKeyOf, rollNameOf } from './bandRules';
import { changeBandRules, readBandRules } from './ruleLists';

/** A rejected order is placed again after a second. */
const RETRY_PATIENCE_MS = 3000;

/** What a straddle or strangle rule has ordered. */
interface BandRoll {
  kind: BandKind;
  rule: BandRule;
  indexId: InstrumentId;
  orders: readonly OrderLeg[];
  /** On the page's clock. */
  placedAt: number;
}

const retriesEnded = async (page: TickPage, name: string): Promise<void> => {
  do {
    await ordersEnded(page, name);
    await pause(RETRY_PATIENCE_MS);
  } while (hasOrdersOut(page, name));
};

/** Whether nothing of a new leg can come any more. One that is late or unclear still may. */
const isAnyLegRefused = ({ cache, primary, settings }: TickPage, { orders, placedAt }: BandRoll): boolean =>
  !setting(settings, 'disable_primary') &&
  orders.some(
    ({ isExit, tradingSymbol, action }) =>
      !isExit && quantityOrderedSince(cache, primary.id, tradingSymbol, action, placedAt) === 0,
  );

const nameUnwatched = ({ kind, rule, orders }: BandRoll, { cache, primary }: TickPage): void => {
  const open = (storyOf(cache, primary.id) ?? []).filter(
    ({ netQuantity, tradingSymbol }) =>
      netQuantity !== 0 && orders.some((leg) => leg.tradingSymbol === tradingSymbol),
  );
  const legs = open.map(({ tradingSymbol }) => tradingSymbol).join(', ');
  const outcome = `${rollNameOf(kind, rule)}: its roll was refused, and the rule has ended.`;
  const notice = legs ? `${outcome} No rule watches ${legs} now.` : outcome;
  enqueueSnackbar(notice, { variant: 'error', brokerId: accountLabel(primary), persist: true });
};

/**
 * Ends a rule whose new legs do not come: it would wait unseen, and take over another straddle that is sold at their
 * strike later.
 */
export const endIfRefused = async (roll: BandRoll, page: TickPage): Promise<void> => {
  const { kind, rule, indexId } = roll;
  const { cache } = page;
  await retriesEnded(page, rollNameOf(kind, rule));
  const isWaiting = (each: BandRule) => each.isApplied === true && bandKeyOf(each) === bandKeyOf(rule);
  if (!readBandRules(cache, kind, indexId).some(isWaiting) || !isAnyLegRefused(page, roll)) return;
  changeBandRules(cache, kind, indexId, (rules) => rules.filter((each) => !isWaiting(each)));
  nameUnwatched(roll, page);
};
