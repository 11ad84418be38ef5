import { DragDropContext, Draggable, Droppable, type DropResult } from '@hello-pangea/dnd';
import ArrowDownward from '@mui/icons-material/ArrowDownward';
import ArrowUpward from '@mui/icons-material/ArrowUpward';
import DragIndicator from '@mui/icons-material/DragIndicator';
import Box from '@mui/material/Box';
import Checkbox from '@mui/material/Checkbox';
import FormControlLabel from '@mui/material/FormControlLabel';
import IconButton from '@mui/material/IconButton';
import List from '@mui/material/List';
import ListItem from '@mui/material/ListItem';
import { alpha } from '@mui/material/styles';
import Tooltip from '@mui/material/Tooltip';
import type { PositionColumn } from './columns';

interface ColumnRowProps {
  column: PositionColumn;
  place: number;
  onChange: (column: PositionColumn) => void;
}

const OptionTypeOrder = ({ column, onChange }: Omit<ColumnRowProps, 'place'>) => {
  const arePutsFirst = column.sort === 1;
  return (
    <Tooltip title={arePutsFirst ? 'PE first' : 'CE first'} disableInteractive>
      <IconButton
        edge="end"
        sx={{ mr: 0 }}
        onClick={() => onChange({ ...column, sort: arePutsFirst ? -1 : 1 })}
      >
        {arePutsFirst ? <ArrowDownward /> : <ArrowUpward />}
      </IconButton>
    </Tooltip>
  );
};

const ColumnRow = ({ column, place, onChange }: ColumnRowProps) => (
  <Draggable draggableId={column.field} index={place}>
    {({ innerRef, draggableProps, dragHandleProps }, { isDragging }) => (
      <ListItem
        ref={innerRef}
        {...draggableProps}
        sx={({ palette }) => ({
          height: 32,
          gap: 1,
          borderRadius: 1,
          bgcolor: isDragging ? alpha(palette.primary.main, 0.25) : undefined,
        })}
      >
        <Box {...dragHandleProps} aria-label={`Move ${column.headerName}`} sx={{ display: 'flex', p: 0.5 }}>
          <DragIndicator sx={{ color: 'text.secondary' }} />
        </Box>
        <FormControlLabel
          label={column.headerName}
          control={
            <Checkbox checked={!column.hide} onChange={() => onChange({ ...column, hide: !column.hide })} />
          }
          slotProps={{ typography: { noWrap: true } }}
          sx={{ flex: 1, minWidth: 0 }}
        />
        {column.field === 'derivativeType' && <OptionTypeOrder column={column} onChange={onChange} />}
      </ListItem>
    )}
  </Draggable>
);

interface ColumnListProps {
  columns: PositionColumn[];
  onChange: (columns: PositionColumn[]) => void;
}

/** The columns from left to right, to be dragged into another order, shown and hidden. */
export const ColumnList = ({ columns, onChange }: ColumnListProps) => {
  const drop = ({ source, destination }: DropResult) => {
    if (!destination) return;
    onChange(columns.toSpliced(source.index, 1).toSpliced(destination.index, 0, columns[source.index]!));
  };
  return (
    <DragDropContext onDragEnd={drop}>
      <Droppable droppableId="columns">
        {({ innerRef, droppableProps, placeholder }) => (
          <List
            ref={innerRef}
            {...droppableProps}
            sx={{ maxHeight: '50vh', overflowY: 'auto', border: 1, borderColor: 'divider', borderRadius: 1 }}
          >
            {columns.map((column, place) => (
              <ColumnRow
                key={column.field}
                column={column}
                place={place}
                onChange={(changed) => onChange(columns.with(place, changed))}
              />
            ))}
            {placeholder}
          </List>
        )}
      </Droppable>
    </DragDropContext>
  );
};
