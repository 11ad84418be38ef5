import type { QueryClient } from '@tanstack/react-query';
import { type ActingLevel, exitByLevel } from '../execution/page';
import type { InstrumentId } from '../model';
import type { SlTargetRecord, SpotWiseSlTargetEntry } from '../orderupdates';
import type { SlTargetKind } from '../orderupdates/page';
import type { LimitKind } from './records';

/** A stop loss or target of one position. */
export interface PositionLevel {
  at: 'position';
  kind: SlTargetKind;
  instrumentId: InstrumentId;
  netQuantity: number;
  /** How many units the level closes. */
  quantity: number;
  price: number;
  /** When the level was decided, in milliseconds since 1970. */
  decidedAt: number;
  /** Units that had been opened that day by then. */
  opened: number;
  /** Units that were about to be opened then. */
  entering: number;
  /** Whether the level closes all of the position. The other level then ends as well. */
  isWhole: boolean;
  before: Partial<Record<SlTargetKind, SlTargetRecord>>;
}

/** A stop loss or target of one position on the level of the underlying. */
export interface SpotLevel {
  at: 'spot';
  entry: SpotWiseSlTargetEntry;
}

/** A limit on the whole book. */
export interface LimitLevel {
  at: 'MTM' | 'ATM';
  kind: LimitKind;
  value: unknown;
  qty: string | null | undefined;
  /** Whether all positions are closed in full. */
  isFullExit: boolean;
}

/** A pair, churning, calendar or ratio rule that closes legs. */
export interface RuleLevel {
  at: 'rule';
  id: string;
  /** Whether the step ends the trade. Until its exit is paid the rule does nothing else. */
  isEnd: boolean;
  isRemoved: boolean;
  /** The fields that the step has changed, as they were before. */
  before: object;
}

/** A level or a rule whose exit is decided, as the next page finds it. `useWhatReloadCutOff` has to know each kind. */
export type DecidedLevel = PositionLevel | SpotLevel | LimitLevel | RuleLevel;

/** `exitByLevel` for a level with which the next page can go on if this one ends before the exit is paid. */
export const exitByStoredLevel = <Result>(
  cache: QueryClient,
  terms: { name: string; level: DecidedLevel; rule?: string },
  acting: ActingLevel,
  send: (exitId: string) => Promise<Result>,
): Promise<Result> => exitByLevel(cache, terms, acting, send);
