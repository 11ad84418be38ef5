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
  /** What it closes, in units. */
  quantity: number;
  price: number;
  /** When it was decided, in milliseconds since 1970, what had been opened that day, and what was about to be. */
  decidedAt: number;
  opened: number;
  entering: number;
  /** It closes all of the position: then the other level ends as well. */
  isWhole: boolean;
  before: Partial<Record<SlTargetKind, SlTargetRecord>>;
}

/** One on the level of the underlying. */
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
  /** All positions are closed in full. */
  isFullExit: boolean;
}

/** A rule that steps. */
export interface RuleLevel {
  at: 'rule';
  id: string;
  /** Until the exit is paid the rule does nothing else. */
  isEnd: boolean;
  isRemoved: boolean;
  /** The fields that the step has changed, as they were before. */
  before: object;
}

/** A level or a rule whose exit is decided, as the next page finds it: `useWhatReloadCutOff` is asked for each kind. */
export type DecidedLevel = PositionLevel | SpotLevel | LimitLevel | RuleLevel;

/** `exitByLevel` for what the next page is to go on with, should this one end before the exit is paid. */
export const exitByStoredLevel = <Result>(
  cache: QueryClient,
  terms: { name: string; level: DecidedLevel; rule?: string },
  acting: ActingLevel,
  send: (exitId: string) => Promise<Result>,
): Promise<Result> => exitByLevel(cache, terms, acting, send);
