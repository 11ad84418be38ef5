import Divider from '@mui/material/Divider';
import Stack from '@mui/material/Stack';
import { styled } from '@mui/material/styles';
import { memo } from 'react';
import type { BrokerWisePositions } from '../../execution';
import type { BrokerSummarySettings } from '../../model';
import { computeBrokerTotals, grouped, twoDecimals } from './figures';
import { differenceColor, getColor, getPnlColor, type Tone } from './tones';

interface BrokerSummaryValueProps {
  label: string;
  /** A number is shown as rupees; without a value they are not known. */
  value: number | string | undefined;
  tone?: Tone;
}

/** Has room for its longest figure. A line that wrapped with one digit more would move the rows below it. */
const Figure = styled('b')({ display: 'inline-block', fontVariantNumeric: 'tabular-nums' });

const BrokerSummaryValue = memo(({ label, value, tone }: BrokerSummaryValueProps) => (
  <span>
    {label}:{' '}
    <Figure className={tone} style={{ width: typeof value === 'string' ? '7ch' : '12ch' }}>
      {typeof value === 'number' ? `₹ ${grouped(value)}` : (value ?? '–')}
    </Figure>
  </span>
));

interface SummaryBarProps {
  accounts: readonly BrokerWisePositions[];
  summary: BrokerSummarySettings;
  hidesPnl: boolean;
}

export const SummaryBar = memo(({ accounts, summary, hidesPnl }: SummaryBarProps) => {
  const { showTotalPosValue, showPosValueCE, showPosValuePE, showPosValueDiff } = summary;
  const totals = computeBrokerTotals(
    accounts,
    showTotalPosValue || showPosValueCE || showPosValuePE || showPosValueDiff,
  );
  const { totalSoldQty, totalBoughtQty, totalMtm, totalAvgPosValue, totalPosValueSum, totalPosValueDiff } =
    totals;
  const item = (isShown: boolean, label: string, value: BrokerSummaryValueProps['value'], tone?: Tone) =>
    isShown && <BrokerSummaryValue key={label} label={label} value={value} tone={tone} />;
  const counts = [
    item(summary.showTotalMultiplier, 'Total Multiplier', totals.totalMultiplier.toFixed(2)),
    item(summary.showNetQty, 'NetQty', String(totalBoughtQty - totalSoldQty)),
    item(summary.showSell, 'Sell ', String(totalSoldQty)),
    item(summary.showBuy, 'Buy ', String(totalBoughtQty)),
  ];
  return (
    <Stack
      direction="row"
      sx={{
        // Where the buttons would leave less room than this, they move below the figures.
        flex: '1 450px',
        flexWrap: 'wrap',
        columnGap: 2,
        rowGap: 0.5,
        typography: 'body1',
        whiteSpace: 'nowrap',
      }}
    >
      {counts}
      {counts.some(Boolean) && <Divider orientation="vertical" flexItem />}
      {item(!hidesPnl, 'Total MTM', totalMtm, getPnlColor(totalMtm ?? 0))}
      {item(summary.showTotalAvgVal, 'Total Avg Val', totalAvgPosValue, getPnlColor(totalAvgPosValue))}
      {item(summary.showTurnOver, 'Turn Over', totals.totalTurnOverValue)}
      {item(showTotalPosValue, 'Total Pos. Val', totalPosValueSum, getPnlColor(totalPosValueSum))}
      {item(showPosValueCE, 'Total Pos Value CE', totals.totalPosValueCESum, getColor('CE'))}
      {item(showPosValuePE, 'Total Pos Value PE', totals.totalPosValuePESum, getColor('PE'))}
      {item(
        showPosValueDiff,
        'CE-PE Diff',
        `${twoDecimals(totalPosValueDiff)}%`,
        differenceColor(totalPosValueDiff),
      )}
    </Stack>
  );
});
