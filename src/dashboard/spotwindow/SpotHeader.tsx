import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import { type IndexMetricsSample, indexMetricsHistoryKey } from '../../model';
import { useCacheEntry } from '../../model/page';
import { formatGrouped } from './chart/chartFormats';
import { SERIES_COLORS } from './chart/series';

interface Item {
  tooltip: string;
  labels: [full: string, compact: string];
  color?: string;
  /** False while the figure is not known. */
  textOf: (sample: IndexMetricsSample) => string | false;
}

const items: Item[] = [
  {
    tooltip: 'Spot Price',
    labels: ['Spot:', 'Spot:'],
    textOf: ({ spotPrice }) => spotPrice > 0 && formatGrouped(spotPrice),
  },
  {
    tooltip: 'Synthetic Future Price',
    labels: ['Synthetic:', 'Syn:'],
    color: SERIES_COLORS.synthetic,
    textOf: ({ syntheticPrice }) => syntheticPrice > 0 && formatGrouped(syntheticPrice),
  },
  {
    tooltip: 'ATM Straddle Price',
    labels: ['Straddle:', 'Str:'],
    color: SERIES_COLORS.straddle,
    textOf: ({ atmStraddle }) => atmStraddle > 0 && atmStraddle.toFixed(2),
  },
  {
    tooltip: 'ATM % (Straddle / Spot)',
    labels: ['ATM %:', 'ATM:'],
    color: SERIES_COLORS.atmPercent,
    textOf: ({ atmStraddle, spotPrice }) =>
      spotPrice > 0 && atmStraddle > 0 && `${((atmStraddle / spotPrice) * 100).toFixed(2)}%`,
  },
];

interface SpotHeaderProps {
  symbol: string;
  today: string;
  compact: boolean;
}

/** Only the figure is drawn anew with each sample, not the tooltip around it. */
const NewestFigure = ({ symbol, today, item }: Omit<SpotHeaderProps, 'compact'> & { item: Item }) => {
  const sample = useCacheEntry(indexMetricsHistoryKey(today, symbol)).data?.at(-1);
  return <b style={{ color: item.color }}>{(sample && item.textOf(sample)) || '-'}</b>;
};

/** The newest sample of an index, over its chart. */
export const SpotHeader = ({ compact, ...entry }: SpotHeaderProps) => (
  <Stack
    direction="row"
    sx={{
      flexWrap: 'wrap',
      columnGap: compact ? 1 : 3,
      px: compact ? 1 : 2,
      py: 0.5,
      fontSize: compact ? 11 : 13,
    }}
  >
    {items.map((item) => (
      <Tooltip key={item.tooltip} title={item.tooltip} describeChild disableInteractive>
        <span>
          {item.labels[compact ? 1 : 0]} <NewestFigure {...entry} item={item} />
        </span>
      </Tooltip>
    ))}
  </Stack>
);
