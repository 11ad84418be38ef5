import Box from '@mui/material/Box';
import Stack from '@mui/material/Stack';
import Tab from '@mui/material/Tab';
import Tabs from '@mui/material/Tabs';
import { useState } from 'react';
import { ChoiceSelect } from '../ChoiceSelect';
import { useToday } from '../useToday';
import { SpotTable } from './SpotTable';
import { StraddleChartGrid } from './StraddleChartGrid';
import {
  CHART_TAB,
  LAYOUTS,
  type Layout,
  TABLE_TAB,
  type WindowChange,
  type WindowState,
} from './windowState';

const layoutLabel = (layout: Layout) => (
  <Stack component="span" direction="row" sx={{ alignItems: 'center', gap: 1 }}>
    <Stack component="span" direction="row" sx={{ width: 18, height: 12, gap: '2px' }}>
      {LAYOUTS.slice(0, LAYOUTS.indexOf(layout) + 1).map((column) => (
        <Box key={column} component="span" sx={{ flex: 1, border: 1, borderRadius: '2px' }} />
      ))}
    </Stack>
    {layout} {layout === '1' ? 'Chart' : 'Charts'}
  </Stack>
);

interface SpotWindowBodyProps {
  state: WindowState;
  onChange: (change: WindowChange) => void;
}

export const SpotWindowBody = ({ state, onChange }: SpotWindowBodyProps) => {
  const today = useToday();
  const [filter, setFilter] = useState<string[]>([]);
  const showsCharts = state.tab === CHART_TAB;
  return (
    <Stack sx={{ height: '100vh', bgcolor: 'background.paper' }}>
      <Stack
        direction="row"
        sx={{
          alignItems: 'center',
          justifyContent: 'space-between',
          minHeight: 40,
          px: 1,
          borderBottom: 1,
          borderColor: 'divider',
        }}
      >
        <Tabs value={state.tab} onChange={(_, tab: number) => onChange({ tab })}>
          <Tab value={TABLE_TAB} label="Spot Table" />
          <Tab value={CHART_TAB} label="Straddle Chart" />
        </Tabs>
        {showsCharts && (
          <ChoiceSelect
            name="Layout"
            value={state.layout}
            choices={LAYOUTS}
            labelOf={layoutLabel}
            onChoose={(layout) => onChange({ layout })}
          />
        )}
      </Stack>
      {showsCharts ? (
        <StraddleChartGrid state={state} today={today} onChange={onChange} />
      ) : (
        <SpotTable filter={filter} onFilter={setFilter} />
      )}
    </Stack>
  );
};
