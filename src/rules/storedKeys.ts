import type { InstrumentId } from '../model';
import { encipheredEntry, ledgerPart, plainEntry, type StoredKey } from '../model/storage/storedKey';
import type {
  AtmEntryRule,
  AtmSlTargetRecord,
  AutoDeltaRule,
  CalendarRule,
  ChurningRule,
  EndedRule,
  LimitKind,
  MtmMultiplierRule,
  MtmRanges,
  MultilegRule,
  PairRule,
  RatioRule,
  RollingRule,
  RuleDescription,
  SafeExitWishes,
  StraddleRule,
  StrangleRule,
  TimeBasedEntryRule,
} from './records';

/** Holds the `MtmSlTargetRecord` as JSON text. */
export const storedMtmSlTarget = (kind: LimitKind) => encipheredEntry<string>(`MTM_${kind}`);

/** Stored under an older name, as is the file of the desktop program. */
export const storedMtmRanges = plainEntry<MtmRanges>('profitLocks');

export const storedAtmSlTarget = (kind: LimitKind) => encipheredEntry<AtmSlTargetRecord>(`ATM_${kind}`);

export const storedAtmEntryRules = encipheredEntry<{ data: AtmEntryRule[] }>('Rules_ATM');
export const storedMultilegRules = encipheredEntry<{ data: MultilegRule[] }>('Rules_Multileg');
export const storedTimeBasedEntryRules = encipheredEntry<TimeBasedEntryRule[]>('Rules_TimeBasedEntry');
export const storedMtmMultiplierRules = encipheredEntry<MtmMultiplierRule[]>('Rules_MtmMultiplier');

export const storedStraddleRules = (indexId: InstrumentId) =>
  plainEntry<StraddleRule[]>(`straddleRule-${indexId}`);
export const storedStrangleRules = (indexId: InstrumentId) =>
  plainEntry<StrangleRule[]>(`strangleRule-${indexId}`);
export const storedRollingRules = (indexId: InstrumentId) =>
  plainEntry<RollingRule[]>(`rollingRule-${indexId}`);

export const storedPairRules = plainEntry<{ data: PairRule[] }>('pairRules');
export const storedChurningRules = plainEntry<ChurningRule[]>('churningRules');
export const storedCalendarRules = plainEntry<CalendarRule[]>('calendarRules');
export const storedRatioRules = plainEntry<RatioRule[]>('ratioRules');
export const storedAutoDeltaRule = plainEntry<AutoDeltaRule>('autoDeltaRules');
export const storedRuleDescriptions = plainEntry<RuleDescription[]>('rulesDescriptions');

export type TradingMode = 'paper' | 'live';

/** Whether the page that has stored the rules trades on paper or live. */
export const storedRulesMode = plainEntry<TradingMode>('rulesMode');
/** The rules of a trading mode, which wait until the account trades in it again. */
export const storedRulesAside = (mode: TradingMode) =>
  encipheredEntry<[StoredKey<unknown>, unknown][]>(`rulesAside_${mode}`);

export const keptSafeExits =
  ledgerPart<(readonly [accountId: number, wishes: SafeExitWishes])[]>('safeExits');
/** The ended straddle and strangle rules whose legs no rule watches. */
export const keptEndedRules = ledgerPart<EndedRule[]>('endedRules', { outlivesNight: true });
/** What the switch to paper trading has ended, until the trader has read it. */
export const keptEndedLive = ledgerPart<string>('endedLive', { outlivesNight: true });
