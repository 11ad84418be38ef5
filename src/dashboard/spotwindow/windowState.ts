import type { ThemeMode } from '../../model';
import type { SpotWindowData, SpotWindowSymbol } from '../../shell/records';
import type { SeriesVisibility } from '../records';

export const CHART_SYMBOLS: readonly SpotWindowSymbol[] = ['NIFTY', 'SENSEX', 'BANKNIFTY'];

export const TIMEFRAME_OPTIONS = [
  '1 minute',
  '2 minutes',
  '3 minutes',
  '5 minutes',
  '10 minutes',
  '15 minutes',
  '30 minutes',
  '1 hour',
];

export const LAYOUTS = ['1', '1*2', '1*3'] as const;
export type Layout = (typeof LAYOUTS)[number];

export const TABLE_TAB = 0;
export const CHART_TAB = 1;

export interface WindowState {
  theme: ThemeMode;
  tab: number;
  /** The symbol that a single chart shows. */
  selectedSymbol: SpotWindowSymbol;
  layout: Layout;
  panes: readonly SpotWindowSymbol[];
  /** The timeframe of each pane, by its place. */
  timeframes: readonly string[];
  /** The visible series of each symbol, wherever it is shown. */
  series: Record<SpotWindowSymbol, SeriesVisibility>;
  /** A change brings the charts back to their newest bar. */
  resets: number;
}

export type WindowChange =
  | { start: Partial<SpotWindowData> }
  | { tab: number }
  | { layout: Layout }
  | { pane: number; symbol: SpotWindowSymbol }
  | { pane: number; timeframe: string }
  | { seriesOf: SpotWindowSymbol; series: SeriesVisibility };

const chartSymbol = (name: unknown): SpotWindowSymbol =>
  CHART_SYMBOLS.find((symbol) => symbol === name) ?? 'NIFTY';

const tabOf = (value: unknown): number => (Number(value) === CHART_TAB ? CHART_TAB : TABLE_TAB);

/** What the window shows by its address alone, until the main process has said more. */
export const stateOfAddress = (query: string): WindowState => {
  const asked = new URLSearchParams(query);
  const selectedSymbol = chartSymbol(asked.get('selectedSymbol'));
  const series = { straddle: true, atmShift: true, spot: false, synthetic: false, atmPercent: false };
  return {
    theme: 'dark',
    tab: tabOf(asked.get('initialTab')),
    selectedSymbol,
    layout: '1',
    panes: [selectedSymbol],
    timeframes: CHART_SYMBOLS.map(() => '1 minute'),
    series: { NIFTY: series, SENSEX: series, BANKNIFTY: series },
    resets: 0,
  };
};

const panesOf = (layout: Layout, selected: SpotWindowSymbol): readonly SpotWindowSymbol[] => {
  if (layout === '1*3') return CHART_SYMBOLS;
  return layout === '1' ? [selected] : [selected, CHART_SYMBOLS.find((symbol) => symbol !== selected)!];
};

const started = (
  state: WindowState,
  { theme, initialTab, selectedSymbol }: Partial<SpotWindowData>,
): WindowState => {
  const symbol = selectedSymbol ? chartSymbol(selectedSymbol) : state.selectedSymbol;
  const hasTab = initialTab !== undefined;
  return {
    ...state,
    theme: theme ?? state.theme,
    tab: hasTab ? tabOf(initialTab) : state.tab,
    selectedSymbol: symbol,
    ...((hasTab || symbol !== state.selectedSymbol) && { layout: '1', panes: [symbol] }),
  };
};

export const changeWindow = (state: WindowState, change: WindowChange): WindowState => {
  if ('start' in change) return started(state, change.start);
  if ('tab' in change) return { ...state, tab: change.tab };
  if ('series' in change) return { ...state, series: { ...state.series, [change.seriesOf]: change.series } };
  if ('timeframe' in change)
    return { ...state, timeframes: state.timeframes.with(change.pane, change.timeframe) };
  if ('layout' in change) {
    const { layout } = change;
    return { ...state, layout, panes: panesOf(layout, state.selectedSymbol), resets: state.resets + 1 };
  }
  return {
    ...state,
    panes: state.panes.with(change.pane, change.symbol),
    selectedSymbol: change.pane === 0 ? change.symbol : state.selectedSymbol,
    resets: state.resets + (state.layout === '1' ? 1 : 0),
  };
};
