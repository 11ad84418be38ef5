import RefreshIcon from '@mui/icons-material/Refresh';
import Card from '@mui/material/Card';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { useQueryClient } from '@tanstack/react-query';
import { getMargins } from '../../execution/page';
import { BrokersAlias, formatIndianCurrency, indianCurrencyFormatter } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { useXtsBalance } from '../../orderupdates/page';
import { refreshPositionValues, usePositionValue } from '../../rules/page';
import {
  callPutDifference,
  computePositionValueFigures,
  type PositionValueType,
  pointsOfMargin,
  positionValueTypes,
} from './valueFigures';

interface PositionNetValueProps {
  valueType: PositionValueType;
  setValueType: (type: PositionValueType) => void;
  /** The row of cards has wrapped, so this card takes one low line. */
  isWrapped: boolean;
}

/** Margin, market value, turnover or booked value of the primary account. */
export const PositionNetValue = ({ valueType, setValueType, isWrapped }: PositionNetValueProps) => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { refetch: refetchFunds, isFetching } = useXtsBalance(primaryBroker);

  const isMargin = valueType === 'margin';
  const hasFunds = primaryBroker.brokerName !== BrokersAlias.PAPERTRADE;

  const choose = (type: PositionValueType) => {
    setValueType(type);
    if (type === 'margin' && hasFunds) void refetchFunds();
    else refreshPositionValues(cache);
  };

  return (
    <Card
      sx={{
        flexDirection: isWrapped ? 'row' : 'column',
        alignItems: isWrapped ? 'center' : 'stretch',
        justifyContent: 'space-between',
        flexWrap: isWrapped ? 'wrap' : 'nowrap',
        columnGap: 2,
        rowGap: 0.5,
        minHeight: isWrapped ? 50 : 89,
        px: 1.5,
        py: 1,
        // Room for three figures in crores, and for the fourth that some types have.
        minWidth: isMargin ? 240 : 380,
      }}
    >
      <Stack direction="row" sx={{ alignItems: 'center', gap: 0.5 }}>
        <Select
          variant="standard"
          disableUnderline
          value={valueType}
          onChange={({ target }) => choose(target.value)}
          inputProps={{ 'aria-label': 'Value type' }}
          sx={{ fontSize: 'body2.fontSize', fontWeight: 'bold', backgroundColor: 'transparent' }}
        >
          {positionValueTypes.map(({ label, value }) => (
            <MenuItem key={value} value={value} dense>
              {label}
            </MenuItem>
          ))}
        </Select>
        {isMargin && hasFunds && (
          <IconButton
            edge="end"
            aria-label="Refresh margin"
            disabled={isFetching}
            onClick={() => refetchFunds()}
          >
            {isFetching ? <CircularProgress size={14} /> : <RefreshIcon sx={{ fontSize: 16 }} />}
          </IconButton>
        )}
      </Stack>
      <ValueFigures valueType={valueType} hasFunds={hasFunds} />
    </Card>
  );
};

/** The figures of the card: a new price draws only them again. */
const ValueFigures = ({ valueType, hasFunds }: { valueType: PositionValueType; hasFunds: boolean }) => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: summary } = usePositionValue();
  const isMargin = valueType === 'margin';
  const margins = getMargins(cache, primaryBroker);
  const figures = computePositionValueFigures(valueType, summary, margins);
  const format = isMargin ? formatIndianCurrency : indianCurrencyFormatter;
  const [first, second] = positionValueTypes.find(({ value }) => value === valueType)!.parts;
  return (
    <Stack direction="row" sx={{ justifyContent: 'space-between', gap: 1.5, minWidth: 0 }}>
      {isMargin && !hasFunds ? (
        <Figure label="Total" value="Unlimited" />
      ) : (
        <>
          <Figure label="Total" value={format(figures.total)} />
          <Figure label={first} value={format(figures.value1)} />
          <Figure label={second} value={format(figures.value2)} />
        </>
      )}
      {valueType === 'positionValue' && figures.total !== 0 && (
        <Figure label="Diff.(%)" value={callPutDifference(figures)} />
      )}
      {valueType === 'avgNetValue' && <Figure label="Pts." value={pointsOfMargin(figures, margins)} />}
    </Stack>
  );
};

const Figure = ({ label, value }: { label: string; value: string }) => (
  <Stack sx={{ minWidth: 0 }}>
    <Typography variant="caption" noWrap sx={{ lineHeight: 1.3, color: 'text.secondary' }}>
      {label}
    </Typography>
    <Typography variant="body2" noWrap sx={{ lineHeight: 1.3, fontWeight: 'bold' }}>
      {value}
    </Typography>
  </Stack>
);
