import { DragDropContext, Draggable, Droppable } from '@hello-pangea/dnd';
import DragIndicator from '@mui/icons-material/DragIndicator';
import EditOutlined from '@mui/icons-material/EditOutlined';
import Button from '@mui/material/Button';
import Chip from '@mui/material/Chip';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import Table from '@mui/material/Table';
import TableBody from '@mui/material/TableBody';
import TableCell from '@mui/material/TableCell';
import TableContainer from '@mui/material/TableContainer';
import TableHead from '@mui/material/TableHead';
import TableRow from '@mui/material/TableRow';
import type { ReactNode } from 'react';
import { takesPart } from '../../model';
import { AccountMenu, type AccountMenuProps, isPaperRow } from './AccountMenu';

interface RowProps extends AccountMenuProps {
  place: number;
  isLoggingIn: boolean;
  onEdit: () => void;
  onExitAll: () => void;
}

/** Without a multiplier the primary trades as ordered, and a family account copies nothing. */
const multiplierText = ({ account, isPrimary }: RowProps): string => {
  const { multiplier, nifty_multiplier, sensex_multiplier } = account;
  return [
    multiplier || (isPrimary ? 1 : 0),
    nifty_multiplier && `N\u00a0${nifty_multiplier}`,
    sensex_multiplier && `S\u00a0${sensex_multiplier}`,
  ]
    .filter((part, place) => place === 0 || part)
    .join(' / ');
};

const StatusChip = ({ account, isPrimary, onChoose }: RowProps) => {
  const look = takesPart(account)
    ? ({ label: 'Enabled', color: 'success' } as const)
    : ({ label: 'Disabled', color: 'error' } as const);
  return isPrimary ? (
    <Chip {...look} size="small" />
  ) : (
    <Chip {...look} size="small" component="button" onClick={() => onChoose('toggle')} />
  );
};

/** A row that is being dragged has left the table, and keeps its shape only by these widths. */
const columns: { title: string; width?: number; cell: (row: RowProps) => ReactNode }[] = [
  {
    title: '',
    width: 28,
    cell: () => <DragIndicator fontSize="small" sx={{ display: 'block', color: 'text.secondary' }} />,
  },
  { title: 'NO.', width: 38, cell: ({ place }) => place + 1 },
  { title: 'Broker', cell: ({ account }) => account.brokerServer },
  {
    title: 'Broker ID',
    cell: ({ account }) => account.tag || account.marketUserId || account.interactiveUserId,
  },
  { title: 'Multiplier', width: 96, cell: multiplierText },
  { title: 'Family Account', width: 112, cell: (row) => <StatusChip {...row} /> },
  {
    title: 'Token',
    width: 88,
    cell: ({ account, isLoggingIn, onChoose }) => (
      <Button
        size="small"
        variant="outlined"
        loading={isLoggingIn}
        disabled={isPaperRow(account) || !takesPart(account)}
        onClick={() => onChoose('generate')}
      >
        Generate
      </Button>
    ),
  },
  {
    title: 'Exit',
    width: 78,
    // The button works also during a long login: the trader must be able to leave an account's positions.
    cell: ({ account, isPrimary, isLoggingIn, onExitAll }) =>
      !isPrimary && (
        <Button
          size="small"
          variant="outlined"
          color="error"
          disabled={!takesPart(account)}
          onClick={onExitAll}
          endIcon={isLoggingIn && <CircularProgress aria-label="Please wait" color="inherit" size={10} />}
          sx={{ '& .MuiButton-endIcon': { ml: 0.25 } }}
        >
          Exit All
        </Button>
      ),
  },
  {
    title: 'Actions',
    width: 68,
    cell: (row) => (
      <>
        <IconButton edge="end" aria-label="Edit" onClick={row.onEdit}>
          <EditOutlined fontSize="small" />
        </IconButton>
        <AccountMenu {...row} />
      </>
    ),
  },
];

const cellLook = {
  '& td, & th': { px: 0.5, py: 0.75, overflowWrap: 'anywhere' },
  '& td .MuiIconButton-root': { mr: 0 },
};

const BrokerRow = (row: RowProps) => (
  <Draggable draggableId={String(row.account.id)} index={row.place}>
    {({ innerRef, draggableProps, dragHandleProps }, { isDragging }) => (
      <TableRow
        ref={innerRef}
        {...draggableProps}
        {...dragHandleProps}
        role="row"
        selected={row.isPrimary}
        sx={
          isDragging
            ? { display: 'table', tableLayout: 'fixed', bgcolor: 'background.paper', boxShadow: 2 }
            : {}
        }
      >
        {columns.map(({ title, width, cell }) => (
          <TableCell key={title} sx={{ width }}>
            {cell(row)}
          </TableCell>
        ))}
      </TableRow>
    )}
  </Draggable>
);

interface BrokerTableProps {
  rows: Omit<RowProps, 'place'>[];
  onReorder: (from: number, to: number) => void;
}

export const BrokerTable = ({ rows, onReorder }: BrokerTableProps) => (
  <DragDropContext
    onDragEnd={({ source, destination }) => destination && onReorder(source.index, destination.index)}
  >
    <TableContainer>
      <Table
        stickyHeader
        size="small"
        aria-label="Broker List"
        sx={{ tableLayout: 'fixed', minWidth: 700, ...cellLook }}
      >
        <TableHead>
          <TableRow>
            {columns.map(({ title, width }) => (
              <TableCell key={title} sx={{ width }}>
                {title}
              </TableCell>
            ))}
          </TableRow>
        </TableHead>
        <Droppable droppableId="accounts">
          {({ innerRef, droppableProps, placeholder }) => (
            <TableBody ref={innerRef} {...droppableProps}>
              {rows.map((row, place) => (
                <BrokerRow key={row.account.id} {...row} place={place} />
              ))}
              {placeholder}
            </TableBody>
          )}
        </Droppable>
      </Table>
    </TableContainer>
  </DragDropContext>
);
