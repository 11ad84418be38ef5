import Divider from '@mui/material/Divider';
import Stack from '@mui/material/Stack';
import Tab from '@mui/material/Tab';
import Tabs from '@mui/material/Tabs';
import Typography from '@mui/material/Typography';
import type { SpotWindowSymbol } from '../../shell/records';
import { ChoiceSelect } from '../ChoiceSelect';
import { StraddleChart } from './chart/StraddleChart';
import { SpotHeader } from './SpotHeader';
import { CHART_SYMBOLS, TIMEFRAME_OPTIONS, type WindowChange, type WindowState } from './windowState';

interface StraddleChartGridProps {
  state: WindowState;
  today: string;
  onChange: (change: WindowChange) => void;
}

const Pane = ({ pane, state, today, onChange }: StraddleChartGridProps & { pane: number }) => {
  const symbol = state.panes[pane]!;
  const timeframe = state.timeframes[pane]!;
  const isAlone = state.layout === '1';
  const chooseSymbol = (chosen: SpotWindowSymbol) => onChange({ pane, symbol: chosen });
  return (
    <Stack component="section" aria-label={`Chart ${pane + 1}`} sx={{ flex: 1, minWidth: 0 }}>
      <Stack direction="row" sx={{ alignItems: 'center', gap: 1, minHeight: 38, px: 1 }}>
        {isAlone ? (
          <>
            <Tabs value={symbol} onChange={(_, chosen) => chooseSymbol(chosen)} sx={{ mr: 'auto' }}>
              {CHART_SYMBOLS.map((name) => (
                <Tab key={name} value={name} label={name} />
              ))}
            </Tabs>
            <Typography variant="body2">Timeframe:</Typography>
          </>
        ) : (
          <ChoiceSelect
            name="Symbol"
            value={symbol}
            choices={CHART_SYMBOLS}
            onChoose={chooseSymbol}
            sx={{ minWidth: 0 }}
          />
        )}
        <ChoiceSelect
          name="Timeframe"
          value={timeframe}
          choices={TIMEFRAME_OPTIONS}
          onChoose={(chosen) => onChange({ pane, timeframe: chosen })}
          sx={{ minWidth: 0 }}
        />
      </Stack>
      <SpotHeader symbol={symbol} today={today} compact={!isAlone} />
      <StraddleChart
        key={symbol}
        symbol={symbol}
        interval={timeframe}
        visibleSeries={state.series[symbol]}
        onVisibleSeriesChange={(series) => onChange({ seriesOf: symbol, series })}
        layoutMode={state.layout}
        resetTrigger={state.resets}
      />
    </Stack>
  );
};

/** One, two or three charts side by side. */
export const StraddleChartGrid = (grid: StraddleChartGridProps) => (
  <Stack direction="row" divider={<Divider orientation="vertical" flexItem />} sx={{ flex: 1, minHeight: 0 }}>
    {[...grid.state.panes.keys()].map((pane) => (
      <Pane key={pane} pane={pane} {...grid} />
    ))}
  </Stack>
);
