import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { LATE_POSITIONS_MS } from '../../../execution';
import { noteChange, openLedger } from '../../../execution/underway';
import { createStandingNotice } from '../../../marketdata/page';
import {
  accountLabel,
  type BrokerAccount,
  hasExpired,
  type InstrumentId,
  isValidValue,
  type PositionsStoryRow,
  pause,
  perPage,
  type TradingSymbol,
} from '../../../model';
import { readSlTarget } from '../../../orderupdates/page';
import type { EndedRule } from '../../records';
import { keptEndedRules } from '../../storedKeys';
import { storyOf } from '../heldPositions';
import { hasPriceRule } from '../price/priceRecords';
import { readSpotLevel } from '../spotWise';
import { type BandKind, type BandRule, bandKinds, isLegOf, rollNameOf } from './bandRules';
import { positionsToRoll } from './decideRolling';
import { readBandRules, readRollingRules } from './ruleLists';

const LOOK_AGAIN_MS = 1000;

/** A straddle or strangle rule in the list of its underlying. */
export interface ListedRule {
  kind: BandKind;
  rule: BandRule;
  indexId: InstrumentId;
}

/** Whether a level, a price rule or another rule of the rolling form watches the leg, or is rolling it now. */
const isWatched = (cache: QueryClient, indexId: InstrumentId, leg: PositionsStoryRow): boolean =>
  isValidValue(readSlTarget(cache, 'sl', leg.instrumentId)?.value) ||
  readSpotLevel(cache, leg.instrumentId) !== undefined ||
  hasPriceRule(cache, leg.instrumentId) ||
  readRollingRules(cache, indexId).some((rule) => positionsToRoll(rule, [leg]).length > 0) ||
  bandKinds.some((kind) =>
    readBandRules(cache, kind, indexId).some((rule) => isLegOf(rule, leg.tradingSymbol)),
  );

/** The legs that are still open and have not expired; nothing while the positions are being read anew. */
const openLegs = (cache: QueryClient, { accountId, legs }: EndedRule): PositionsStoryRow[] | undefined =>
  storyOf(cache, accountId)?.filter(
    ({ netQuantity, tradingSymbol }) =>
      netQuantity !== 0 && legs.includes(tradingSymbol) && !hasExpired(tradingSymbol),
  );

/** The legs that are open and that no rule watches. */
const leftAlone = (cache: QueryClient, ended: EndedRule): TradingSymbol[] | undefined =>
  openLegs(cache, ended)
    ?.filter((leg) => !isWatched(cache, ended.indexId, leg))
    .map(({ tradingSymbol }) => tradingSymbol);

/** The ended rules whose legs are being named. The next page goes on with them. */
const endedOn = perPage(() => new Set<EndedRule>());

interface Telling {
  /** Settles when the orders of the rule's last roll have ended. */
  orders?: Promise<unknown>;
  /** The kind of notice that tells of the end where no leg is left alone. */
  otherwise?: 'error' | 'info';
}

/** Names the legs for as long as one is open and no other rule watches it. */
const nameLegs = async (cache: QueryClient, ended: EndedRule, { orders, otherwise }: Telling = {}) => {
  const { outcome, account } = ended;
  const notice = createStandingNotice();
  endedOn(cache).add(ended);
  noteChange(cache);
  const seenOpen = new Set<TradingSymbol>();
  /** Drops the legs that have been closed: what the trader sells there later is a position of his own. */
  const forgetClosed = () => {
    const open = openLegs(cache, ended)?.map(({ tradingSymbol }) => tradingSymbol);
    if (!open) return;
    const legs = ended.legs.filter((leg) => open.includes(leg) || !seenOpen.has(leg));
    for (const leg of open) seenOpen.add(leg);
    if (legs.length === ended.legs.length) return;
    ended.legs = legs;
    noteChange(cache);
  };
  forgetClosed();
  if (orders) await orders;
  if (otherwise && !leftAlone(cache, ended)?.length)
    enqueueSnackbar(outcome, { variant: otherwise, brokerId: account });
  // A list of positions may lack a leg for some seconds.
  for (let seenAt = performance.now(); performance.now() - seenAt < LATE_POSITIONS_MS.usual; ) {
    forgetClosed();
    const legs = leftAlone(cache, ended);
    if (legs?.length === 0) notice.takeDown();
    else seenAt = performance.now();
    if (legs?.length) notice.show(`${outcome} No rule watches ${legs.join(', ')} now.`, account);
    await pause(LOOK_AGAIN_MS);
  }
  endedOn(cache).delete(ended);
  noteChange(cache);
};

interface Ending extends Telling {
  why: string;
  /** The positions that the rule has left behind, open or not. */
  legs: readonly Pick<PositionsStoryRow, 'tradingSymbol'>[];
}

export const tellEnded = (
  cache: QueryClient,
  primary: BrokerAccount,
  { kind, rule, indexId }: ListedRule,
  { why, legs, orders, otherwise = 'error' }: Ending,
): void => {
  const ended = {
    accountId: primary.id,
    account: accountLabel(primary),
    indexId,
    outcome: `${rollNameOf(kind, rule)}: ${why}, and the rule has ended.`,
    legs: legs.map(({ tradingSymbol }) => tradingSymbol),
  };
  void nameLegs(cache, ended, { orders, otherwise });
};

/** Goes on with the legs that the last page has named, since they may still be open. */
export const goOnNamingLegs = (cache: QueryClient): void => {
  for (const ended of openLedger(cache, keptEndedRules, () => [...endedOn(cache)]) ?? [])
    void nameLegs(cache, ended);
};
