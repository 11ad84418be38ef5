import type { QueryClient } from '@tanstack/react-query';
import { accountLabel, type BrokerAccount, isValidValue } from '../../model';
import { mtmSlTargetKey } from '../keys';
import type { LimitKind } from '../records';
import { actsToday, nameWaiting } from './mtmOfToday';
import { MTM_LIMITS } from './saveMtmLimits';

/** In rupees; nothing where there is none. */
export type MtmLevels = Partial<Record<LimitKind, number>>;

/** The levels of the limits on the primary's MTM. */
export const primaryLevels = (cache: QueryClient): MtmLevels => {
  const levelOf = (kind: LimitKind) => {
    const value = cache.getQueryData(mtmSlTargetKey(kind))?.value;
    return isValidValue(value) ? Number(value) : undefined;
  };
  return { SL: levelOf('SL'), Target: levelOf('Target') };
};

/** The limits on an account's MTM that do not act today yet. */
export const waitingLimits = (cache: QueryClient, { id }: BrokerAccount, levels: MtmLevels): LimitKind[] =>
  MTM_LIMITS.filter((kind) => {
    const level = levels[kind];
    return (
      level !== undefined && !actsToday(cache, id, (mtm) => (kind === 'SL' ? mtm <= level : mtm >= level))
    );
  });

/** Lasting notices name the limits that do not act today yet. Answers which these are. */
export const nameWaitingLimits = (
  cache: QueryClient,
  account: BrokerAccount,
  levels: MtmLevels,
): LimitKind[] => {
  const waiting = waitingLimits(cache, account, levels);
  const brokerId = accountLabel(account);
  const texts = waiting.map((kind) => {
    const side = kind === 'SL' ? 'above' : 'below';
    return `${brokerId}: the MTM ${kind} of ${levels[kind]} lies ${side} today's MTM. It acts once the MTM has been ${side} it.`;
  });
  nameWaiting(cache, String(account.id), texts, brokerId);
  return waiting;
};
