import Box from '@mui/material/Box';
import Paper from '@mui/material/Paper';
import { useId } from 'react';
import { Area, AreaChart, Legend, ReferenceLine, Tooltip, XAxis, YAxis } from 'recharts';
import type { ThemeMode } from '../../model';
import type { PayoffPoint, PayoffResult } from '../records';
import { distanceFromSpot, priceTicksOf, SERIES_COLOURS, seriesOf } from './chartFigures';

/** On white, pure yellow cannot be seen. */
const YELLOW = { dark: '#FFEB3B', light: '#EAB308' };
const TEXT = { dark: '#fff', light: '#373d3f' };

interface TagProps {
  text: string;
  colour: string;
  ground: string;
  /** Where the middle of the tag lies, given the box of the line that the tag names. */
  at: (line: { x: number; y: number; width: number }, width: number) => [x: number, y: number];
  isBold?: boolean;
  /** Comes from the chart. */
  viewBox?: Parameters<TagProps['at']>[0];
}

const Tag = ({ text, colour, ground, at, isBold, viewBox }: TagProps) => {
  const width = text.length * 6.5 + 10;
  return (
    viewBox && (
      <g transform={`translate(${at(viewBox, width)})`}>
        <rect x={-width / 2} y={-9} width={width} height={18} rx={3} fill={ground} />
        <text textAnchor="middle" dominantBaseline="central" fill={colour} fontWeight={isBold ? 700 : 400}>
          {text}
        </text>
      </g>
    )
  );
};

const PointPanel = ({ point, spot }: { point?: PayoffPoint; spot?: number }) => {
  if (!point?.profit) return null;
  const color = SERIES_COLOURS[point.profit > 0 ? 'Profit' : 'Loss'];
  return (
    <Paper variant="outlined" sx={{ px: 1, py: 0.5, typography: 'body1' }}>
      <div>
        {point.price.toFixed(2)}
        {distanceFromSpot(point.price, spot)}
      </div>
      <span style={{ color }}>●</span> P&L: <b style={{ color }}>{point.profit.toFixed(0)}</b>
    </Paper>
  );
};

interface LineGraphProps {
  payOffGraphData?: PayoffResult;
  /** Ascending; the first and the last bound the price axis. */
  niftyPrices: readonly number[];
  theme: ThemeMode;
  instrumentQuote?: number;
}

/** Profit and loss against the underlying's price at expiry. */
export const LineGraph = ({ payOffGraphData, niftyPrices, theme, instrumentQuote: spot }: LineGraphProps) => {
  const id = useId();
  const [lowest, highest] = [niftyPrices[0], niftyPrices.at(-1)];
  if (lowest === undefined || highest === undefined) return null;
  const text = { fill: TEXT[theme] };
  const series = Object.entries(SERIES_COLOURS);

  return (
    <Box sx={{ flex: 1, minHeight: 0, mt: '10px', fontSize: 11 }}>
      <AreaChart
        responsive
        width="100%"
        height="100%"
        data={seriesOf(payOffGraphData?.payoffs ?? [])}
        margin={{ top: 22, right: 24 }}
        accessibilityLayer={false}
      >
        {series.map(([name, colour]) => (
          <linearGradient key={name} id={id + name} x2={0} y2={1}>
            <stop offset={1} stopColor={colour} stopOpacity={0.3} />
            <stop offset={1} stopColor={colour} stopOpacity={0} />
          </linearGradient>
        ))}
        <XAxis
          type="number"
          dataKey="price"
          domain={[lowest, highest]}
          ticks={priceTicksOf(lowest, highest)}
          tickFormatter={(price: number) => price.toLocaleString('en-IN')}
          tick={text}
          height={42}
          label={{ value: 'Spot', position: 'insideBottom', fontWeight: 700, ...text }}
        />
        <YAxis
          domain={['auto', 'auto']}
          tickFormatter={(profit: number) => profit.toFixed(0)}
          tick={text}
          width="auto"
          label={{ value: 'P&L', position: 'insideLeft', angle: -90, fontWeight: 700, ...text }}
        />
        {series.map(([name, colour]) => (
          <Area
            key={name}
            dataKey={name}
            type="monotone"
            baseValue={0}
            stroke={colour}
            strokeWidth={2}
            fill={`url(#${id + name})`}
            fillOpacity={1}
            activeDot={{ fill: colour }}
            isAnimationActive={false}
          />
        ))}
        <ReferenceLine
          y={0}
          ifOverflow="extendDomain"
          stroke={YELLOW[theme]}
          label={
            <Tag
              text="Break Even"
              colour="#fff"
              ground="#000"
              at={(line, width) => [line.x + line.width - width / 2, line.y - 10]}
            />
          }
        />
        {spot ? (
          <ReferenceLine
            x={spot}
            stroke={YELLOW[theme]}
            strokeDasharray={4}
            label={
              <Tag
                text={spot.toFixed(0)}
                colour="#000"
                ground={YELLOW[theme]}
                isBold
                at={({ x, y }) => [x, y - 10]}
              />
            }
          />
        ) : null}
        <Tooltip
          isAnimationActive={false}
          content={({ payload }) => <PointPanel point={payload[0]?.payload} spot={spot} />}
        />
        <Legend
          iconType="circle"
          iconSize={10}
          itemSorter={null}
          formatter={(name) => <span style={{ color: TEXT[theme] }}>{name}</span>}
        />
      </AreaChart>
    </Box>
  );
};
