import { initialRule } from '../../model/page';
import type { PremiumRule } from '../../rules';
import { type PremiumKind, premiumKinds, useCalendar, useChurning, useRatio } from '../../rules/page';
import type { PremiumLegDraft } from '../records';

export const LEVELS = ['entryPrice', 'stopLoss', 'target', 'average', 'multiplier'] as const;
export type Level = (typeof LEVELS)[number];

/** All in which the forms and the lists of the three kinds differ. */
export interface PremiumScreen {
  kind: PremiumKind;
  useRules: () => { data: PremiumRule[] | undefined };
  defaultLeg: PremiumLegDraft;
  /** What sizes the legs: a quantity each, a ratio each of one number of lots, or the distance down to the target. */
  sizedBy: 'quantity' | 'ratio' | 'distance';
  premiumLabel: string;
  formLabels: Record<Level, string>;
  listLabels: Record<Level, string>;
  lockedAfterEntry: readonly Level[];
  buttons: readonly ('clone' | 'save' | 'place' | 'delete')[];
}

const initialCalendarLeg: PremiumLegDraft = {
  ...initialRule,
  orderSide: 'SELL',
  instrumentExpiry: '',
  qty: '150',
};
const initialRatioLeg: PremiumLegDraft = {
  ...initialRule,
  orderSide: 'SELL',
  instrumentName: '',
  ratio: '',
  ratioOf: 'ratioA',
};

const formLabels = { entryPrice: 'Entry', stopLoss: 'SL', target: 'Target', average: 'Avg' };
const listLabels = {
  entryPrice: 'Entry Price',
  stopLoss: 'Stop Loss',
  target: 'Target',
  average: 'Avaerage',
  multiplier: 'Avg Multiplier',
};

const calendar: PremiumScreen = {
  kind: premiumKinds.calendar,
  useRules: useCalendar,
  defaultLeg: initialCalendarLeg,
  sizedBy: 'quantity',
  premiumLabel: 'Net Premium: ',
  formLabels: { ...formLabels, multiplier: 'Avg Qty' },
  listLabels: { ...listLabels, stopLoss: 'SL', average: 'Avg' },
  lockedAfterEntry: ['entryPrice', 'multiplier'],
  buttons: ['clone', 'save', 'place', 'delete'],
};

const ratio: PremiumScreen = {
  kind: premiumKinds.ratio,
  useRules: useRatio,
  defaultLeg: initialRatioLeg,
  sizedBy: 'ratio',
  premiumLabel: 'Premium: ',
  formLabels: { ...formLabels, multiplier: 'Avg lots' },
  listLabels,
  lockedAfterEntry: ['entryPrice', 'multiplier'],
  buttons: ['save', 'clone', 'place', 'delete'],
};

const churning: PremiumScreen = {
  kind: premiumKinds.churning,
  useRules: useChurning,
  defaultLeg: initialRule,
  sizedBy: 'distance',
  premiumLabel: 'Net Premium: ',
  formLabels: { ...formLabels, multiplier: 'Avg Lots' },
  listLabels: { ...listLabels, target: 'target' },
  lockedAfterEntry: LEVELS,
  buttons: ['save', 'place', 'delete'],
};

export const premiumScreens = { calendar, ratio, churning };
