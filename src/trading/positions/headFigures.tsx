import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { quoteKey } from '../../marketdata';
import { indianCurrencyFormatter, type PositionsStoryRow } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { gainColour, unrealizedMtm, useMtmData, usePositionValueFromInstrument } from '../../rules/page';
import type { TableType } from '../records';
import { useShownPositions } from './useShownPositions';

interface FigureProps {
  label?: string;
  children: ReactNode;
  /** Decides the colour: green from 0 on, red below. */
  gain?: number;
}

/** One figure in the head of a positions panel. */
const Figure = ({ label, children, gain }: FigureProps) => (
  <Typography
    component="span"
    variant="body2"
    noWrap
    sx={{ color: gain === undefined ? 'text.primary' : gainColour(gain) }}
  >
    {label} <b>{children}</b>
  </Typography>
);

/** An amount with room for the paise left out: a head that broke into two lines at a tick would move every row. */
const Rupees = ({ amount }: { amount: number }) => {
  const text = indianCurrencyFormatter(amount);
  const digits = text.split('.')[1]?.length ?? 0;
  return <span style={{ paddingRight: ['calc(2ch + 0.28em)', '1ch'][digits] }}>{text}</span>;
};

const Figures = ({ children }: { children: ReactNode }) => (
  <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>{children}</Box>
);

/** The profit or loss of positions, open and closed. An open one without a price counts as 0. */
const sumMtm = (cache: QueryClient, rows: readonly PositionsStoryRow[]): number =>
  rows.reduce((sum, row) => {
    if (!row.marketFeedId) return sum;
    if (row.netQuantity === 0) return sum + (row.realizedMtm || 0);
    const price = cache.getQueryData(quoteKey(row.marketFeedId)) ?? 0;
    return price > 0 ? sum + unrealizedMtm(row, price) : sum;
  }, 0);

/** The profit or loss of the positions that the filter leaves. */
export const FilterMTMSection = () => {
  const cache = useQueryClient();
  const { positionBroker } = useInstrumentStoreContext();
  const rows = useShownPositions(positionBroker.id);
  // The account's MTM changes every second while prices do, and each change has this sum drawn anew.
  useMtmData(positionBroker.id);
  const mtm = sumMtm(cache, rows);
  return mtm === 0 ? (
    <Figure>-</Figure>
  ) : (
    <Figure gain={mtm}>
      <Rupees amount={mtm} />
    </Figure>
  );
};

/** The whole MTM of the shown account. */
export const PositionMtm = () => {
  const { positionBroker, isMTMShow } = useInstrumentStoreContext();
  const { data: mtm } = useMtmData(positionBroker.id);
  if (!isMTMShow) return <Figure label="MTM :">(Hidden)</Figure>;
  if (mtm?.isUnknown) return <Figure label="MTM :">–</Figure>;
  const amount = mtm?.data ?? 0;
  return (
    <Figure label="MTM :" gain={amount}>
      <Rupees amount={amount} />
    </Figure>
  );
};

const percentApart = (calls: number, puts: number): number =>
  calls && puts ? ((calls - puts) / Math.min(calls, puts)) * 100 : 0;

/** The market value of the positions that the filter leaves, closed ones counted as nothing. */
export const InsturmnetPositionValue = () => {
  const { positionBroker } = useInstrumentStoreContext();
  const instrumentIds = useShownPositions(positionBroker.id).flatMap(
    ({ marketFeedId }) => marketFeedId || [],
  );
  const { data: value } = usePositionValueFromInstrument({ instrumentIds, brokerId: positionBroker.id });
  if (!value || Number(value.netValue.toFixed(2)) === 0) return null;
  const { netValue, netValueCE, netValuePE } = value;
  const difference = percentApart(netValueCE, netValuePE);
  return (
    <Figures>
      <Figure label="Pos. Value Total">
        <Rupees amount={netValue} />
      </Figure>
      {netValueCE !== 0 && (
        <Figure label="CE" gain={1}>
          <Rupees amount={netValueCE} />
        </Figure>
      )}
      {netValuePE !== 0 && (
        <Figure label="PE" gain={-1}>
          <Rupees amount={netValuePE} />
        </Figure>
      )}
      <Figure label="Diff" gain={difference}>
        {difference.toFixed(2)} %
      </Figure>
    </Figures>
  );
};

/** How many units of calls and puts are sold, or bought. */
export const PositionQtySummary = ({ tableType }: { tableType: TableType }) => {
  const { positionBroker } = useInstrumentStoreContext();
  const rows = useShownPositions(positionBroker.id);
  const isSold = tableType === 'Sold';
  const sumOf = (type: PositionsStoryRow['derivativeType']) =>
    rows
      .filter(({ derivativeType, netQuantity }) => derivativeType === type && netQuantity < 0 === isSold)
      .reduce((sum, { netQuantity }) => sum + netQuantity, 0);
  const calls = sumOf('CE');
  const puts = sumOf('PE');
  if (!calls && !puts) return null;
  return (
    <Figures>
      <Figure>Qty</Figure>
      {[['CE', calls] as const, ['PE', puts] as const, ['Net', calls + puts] as const].map(
        ([label, quantity]) =>
          quantity === 0 ? null : (
            <Figure key={label} label={label} gain={quantity}>
              {quantity}
            </Figure>
          ),
      )}
    </Figures>
  );
};
