import KeyboardArrowDownIcon from '@mui/icons-material/KeyboardArrowDown';
import MoreVertIcon from '@mui/icons-material/MoreVert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import { memo, type ReactNode } from 'react';
import type { BrokerWisePositions } from '../../execution';
import { type BrokerColumnSetting, formatIndianCurrency, type ShownAccount } from '../../model';
import { useNetValueTotals } from '../../rules/page';
import { red } from '../../ui/page';
import {
  type AccountFigures,
  accountFigures,
  differenceOf,
  grouped,
  isPrimary,
  multiplierText,
  percentOfMargin,
  twoDecimals,
} from './figures';
import { refuseIfMoved } from './RowMoves';
import { differenceColor, getColor, getPnlColor, type Tone } from './tones';
import type { AccountRow } from './windowState';

export interface RowActions {
  onToggleExpand(place: number): void;
  onExecuteExit(account: ShownAccount): void;
  onOpenMultiplierPopover(anchor: HTMLElement, accountId: number): void;
}

interface BrokerRowProps {
  account: AccountRow;
  place: number;
  /** The columns that are shown. */
  columns: readonly BrokerColumnSetting[];
  isExpanded: boolean;
  isOutOfLine: boolean;
  hidesPnl: boolean;
  exitLoading: boolean;
  actions: RowActions;
}

/** The button by which the keyboard opens the row. The row itself handles the click. */
const Expander = memo(({ place, isExpanded }: { place: number; isExpanded: boolean }) => (
  <>
    <IconButton
      edge="start"
      aria-label={`Positions of account ${place + 1}`}
      aria-expanded={isExpanded}
      sx={{ ml: -0.5 }}
    >
      <KeyboardArrowDownIcon sx={{ rotate: isExpanded ? '180deg' : '0deg', transition: 'rotate 150ms' }} />
    </IconButton>
    {place + 1}
  </>
));

const RoleBadge = memo(({ isOfPrimary }: { isOfPrimary: boolean }) => (
  <Box
    component="b"
    sx={({ palette }) => {
      const ground = isOfPrimary ? { dark: '#90caf9', light: '#1976d2' }[palette.mode] : '#9e9e9e';
      const square = { flex: 'none', width: 18, lineHeight: '18px', borderRadius: '4px' };
      return {
        ...square,
        mr: 1,
        textAlign: 'center',
        bgcolor: ground,
        color: palette.getContrastText(ground),
      };
    }}
  >
    {isOfPrimary ? 'P' : 'S'}
  </Box>
));

interface RowButtonsProps extends Pick<BrokerRowProps, 'exitLoading' | 'actions'> {
  details: ShownAccount;
}

/** No press on these buttons reaches the row, not even one on a locked button. */
const RowButtons = memo(({ details, exitLoading, actions }: RowButtonsProps) => (
  <Box
    onClick={(event) => event.stopPropagation()}
    sx={{ display: 'inline-flex', alignItems: 'center', gap: 0.5, verticalAlign: 'middle' }}
  >
    <Button
      size="small"
      variant="outlined"
      color="error"
      loading={exitLoading}
      loadingIndicator={<CircularProgress size={14} color="inherit" />}
      onClick={(event) => refuseIfMoved(event, details) || actions.onExecuteExit(details)}
      sx={({ palette }) => ({
        '&:not(.Mui-disabled)': { color: red.E1(palette.mode), borderColor: 'currentColor' },
      })}
    >
      Exit All
    </Button>
    <IconButton
      edge="end"
      aria-label="Set Multiplier"
      onClick={({ currentTarget }) => actions.onOpenMultiplierPopover(currentTarget, details.id)}
    >
      <MoreVertIcon />
    </IconButton>
  </Box>
));

const toned = (content: ReactNode, tone: Tone) => <span className={tone}>{content}</span>;

const rupees = (value: number): string => `₹${grouped(value)}`;

const withPercent = (value: number, account: BrokerWisePositions) => {
  const percent = percentOfMargin(value, account);
  return (
    <>
      {toned(rupees(value), getPnlColor(value))} {toned(`(${percent})`, getPnlColor(Number(percent)))}
    </>
  );
};

const cells: Record<string, (figures: AccountFigures, row: BrokerRowProps) => ReactNode> = {
  sr: (_, { place, isExpanded }) => <Expander place={place} isExpanded={isExpanded} />,
  brokerId: (_, { account }) => {
    const label =
      account.brokerDetails.tag || account.interactiveUserId || account.brokerDetails.marketUserId;
    return (
      // A long name makes the row higher, so a gap keeps it, unseen.
      <div className="name" style={{ visibility: account.isGap ? 'hidden' : undefined }}>
        <RoleBadge isOfPrimary={isPrimary(account)} />
        {label}
      </div>
    );
  },
  mtm: ({ mtm }, { account, hidesPnl }) => {
    if (hidesPnl) return '₹Hide';
    return account.mtm?.isUnknown ? '–' : withPercent(mtm, account);
  },
  avgPosValue: ({ avgPosValue }, { account }) => withPercent(avgPosValue, account),
  turnOver: ({ turnOverValue }) => rupees(turnOverValue),
  multiplier: (_, { account }) => multiplierText(account),
  netQty: ({ bought, sold }) => toned(bought - sold, getPnlColor(bought - sold)),
  sellQty: ({ sold }) => toned(sold, getPnlColor(-sold)),
  buyQty: ({ bought }) => toned(bought, getPnlColor(bought)),
  ceQty: ({ netCalls }) => toned(netCalls, getColor('CE')),
  peQty: ({ netPuts }) => toned(netPuts, getColor('PE')),
  marginTotal: (_, { account }) => formatIndianCurrency(account.margins?.total),
  marginAvailable: (_, { account }) => formatIndianCurrency(account.margins?.available),
  marginUtilized: (_, { account }) => formatIndianCurrency(account.margins?.utilized),
  totalPosValue: ({ netValue }) => rupees(netValue),
  posValueCE: ({ netValueCE }) => toned(rupees(netValueCE), getColor('CE')),
  posValuePE: ({ netValuePE }) => toned(rupees(netValuePE), getColor('PE')),
  posValueDiff: ({ netValueCE, netValuePE }) => {
    const difference = differenceOf(netValueCE, netValuePE);
    return toned(`${twoDecimals(difference)}%`, differenceColor(difference));
  },
  exit: (_, { account, exitLoading, actions }) =>
    !isPrimary(account) && (
      <RowButtons details={account.brokerDetails} exitLoading={exitLoading} actions={actions} />
    ),
};

const VALUE_COLUMNS = ['totalPosValue', 'posValueCE', 'posValuePE', 'posValueDiff'];
/** What nobody can tell while the account's positions have not been read. */
const POSITION_COLUMNS = [
  'mtm',
  'avgPosValue',
  'turnOver',
  'netQty',
  'sellQty',
  'buyQty',
  'ceQty',
  'peQty',
  ...VALUE_COLUMNS,
];

export const BrokerRow = memo((row: BrokerRowProps) => {
  const { account, place, columns, isOutOfLine, actions } = row;
  const rows = account.positions.filter(Boolean);
  const showsValues = columns.some(({ field }) => VALUE_COLUMNS.includes(field));
  const figures = { ...accountFigures(account, rows), ...useNetValueTotals(rows, showsValues) };
  const cellOf = (field: string) =>
    account.isUnread && POSITION_COLUMNS.includes(field) ? '–' : cells[field]?.(figures, row);
  return (
    <tr
      className={isOutOfLine ? 'account outOfLine' : 'account'}
      onClick={() => account.isGap || actions.onToggleExpand(place)}
    >
      {columns.map(({ field }) => (
        <td key={field}>{(!account.isGap || field === 'brokerId') && cellOf(field)}</td>
      ))}
    </tr>
  );
});
