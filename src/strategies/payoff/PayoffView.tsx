import Divider from '@mui/material/Divider';
import Stack from '@mui/material/Stack';
import { styled, useTheme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { lazy, type ReactNode, Suspense } from 'react';
import type { PayoffPoint, PayoffResult } from '../records';
import { distanceFromSpot, SERIES_COLOURS } from './chartFigures';

const LineGraph = lazy(async () => ({ default: (await import('./LineGraph')).LineGraph }));

const Line = styled('div')({
  display: 'flex',
  alignItems: 'center',
  justifyContent: 'space-between',
  gap: 16,
});

const Figures = ({ result, spot }: { result: PayoffResult; spot?: number }) => {
  const [lower, upper] = result.breakevenPoints;
  const amount = (isUnlimited: boolean, rupees: number) => {
    if (result.priceRange.length === 0) return '-';
    return isUnlimited ? 'Unlimited' : rupees.toFixed(2);
  };
  const breakEven = ({ price }: PayoffPoint) => price + distanceFromSpot(price, spot);
  return (
    <Stack sx={{ gap: 0.5, fontSize: 14 }}>
      <Line>
        <b style={{ color: SERIES_COLOURS.Profit }}>
          Max-Profit :{amount(result.hasUnlimitedProfit, result.maxProfit)}
        </b>
        <b style={{ color: SERIES_COLOURS.Loss }}>
          Max-Loss : {amount(result.hasUnlimitedLoss, result.maxLoss)}
        </b>
      </Line>
      <Line>
        <span>Break Even (lower) : {lower ? breakEven(lower) : '-'}</span>
        {upper && <span>Break Even (upper) : {breakEven(upper)}</span>}
      </Line>
    </Stack>
  );
};

interface PayoffViewProps {
  result: PayoffResult;
  /** What the break-evens are measured from. */
  spot?: number;
  /** Where the chart has its marker. */
  chartSpot?: number;
  /** The choice of the underlying. */
  children: ReactNode;
}

/** The figures and the chart of a payoff, filling what they stand in. */
export const PayoffView = ({ result, spot, chartSpot, children }: PayoffViewProps) => {
  const { palette } = useTheme();
  return (
    <Stack sx={{ height: '100%', gap: 1 }}>
      <Line>
        <Typography component="h1" noWrap sx={{ flexShrink: 0, fontSize: 18, fontWeight: 700 }}>
          PayOff Graph
        </Typography>
        {children}
      </Line>
      <Divider />
      <Figures result={result} spot={spot} />
      <Suspense>
        <LineGraph
          payOffGraphData={result}
          niftyPrices={result.priceRange}
          theme={palette.mode}
          instrumentQuote={chartSpot}
        />
      </Suspense>
    </Stack>
  );
};
