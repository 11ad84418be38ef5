import { DragDropContext, Draggable, Droppable, type DropResult } from '@hello-pangea/dnd';
import DragIndicatorIcon from '@mui/icons-material/DragIndicator';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Checkbox from '@mui/material/Checkbox';
import DialogActions from '@mui/material/DialogActions';
import DialogContent from '@mui/material/DialogContent';
import FormControlLabel from '@mui/material/FormControlLabel';
import Typography from '@mui/material/Typography';
import { memo, useState } from 'react';
import { TitledDialog } from '../../brokers/page';
import type { BrokerColumnSetting, BrokerSummarySettings } from '../../model';
import { FIXED_COLUMNS, type WindowLayout } from './layout';

const SUMMARY_LABELS: Record<keyof BrokerSummarySettings, string> = {
  showTotalMultiplier: 'Total Multiplier',
  showNetQty: 'NetQty',
  showSell: 'Sell',
  showBuy: 'Buy',
  showTotalAvgVal: 'Total Avg Val',
  showTurnOver: 'Turn Over',
  showTotalPosValue: 'Total Pos. Value',
  showPosValueCE: 'Pos Value CE',
  showPosValuePE: 'Pos Value PE',
  showPosValueDiff: 'CE-PE Diff (%)',
};

interface ColumnItemProps {
  column: BrokerColumnSetting;
  place: number;
  onShow: (isShown: boolean) => void;
}

const ColumnItem = ({ column, place, onShow }: ColumnItemProps) => {
  const isFixed = FIXED_COLUMNS.includes(column.field);
  return (
    <Draggable draggableId={column.field} index={place} isDragDisabled={isFixed}>
      {({ innerRef, draggableProps, dragHandleProps }) => (
        <Box
          ref={innerRef}
          {...draggableProps}
          sx={{
            display: 'flex',
            alignItems: 'center',
            gap: 1,
            mb: 0.5,
            px: 1,
            py: 0.5,
            borderRadius: 1,
            bgcolor: 'action.selected',
          }}
        >
          <Box
            {...dragHandleProps}
            aria-label={isFixed ? undefined : `Move ${column.headerName}`}
            sx={{ display: 'flex', ...(isFixed && { opacity: 0.3, cursor: 'not-allowed' }) }}
          >
            <DragIndicatorIcon />
          </Box>
          <FormControlLabel
            label={column.headerName}
            disabled={isFixed}
            control={<Checkbox checked={!column.hide} onChange={(_, isShown) => onShow(isShown)} />}
          />
        </Box>
      )}
    </Draggable>
  );
};

interface ColumnListProps {
  columns: BrokerColumnSetting[];
  onChange: (columns: BrokerColumnSetting[]) => void;
}

const ColumnList = ({ columns, onChange }: ColumnListProps) => {
  const drop = ({ source, destination }: DropResult) => {
    if (destination)
      onChange(columns.toSpliced(source.index, 1).toSpliced(destination.index, 0, columns[source.index]!));
  };
  return (
    <DragDropContext onDragEnd={drop}>
      <Droppable droppableId="columns">
        {({ innerRef, droppableProps, placeholder }) => (
          <div ref={innerRef} {...droppableProps}>
            {columns.map((column, place) => (
              <ColumnItem
                key={column.field}
                column={column}
                place={place}
                onShow={(isShown) => onChange(columns.with(place, { ...column, hide: !isShown }))}
              />
            ))}
            {placeholder}
          </div>
        )}
      </Droppable>
    </DragDropContext>
  );
};

interface BrokerColumnSettingsDialogProps {
  layout: WindowLayout;
  /** Without a layout the defaults hold again. */
  onSave: (layout?: WindowLayout) => void;
  onClose: () => void;
}

/** Edits a copy of the layout for as long as it is mounted. */
export const BrokerColumnSettingsDialog = memo(
  ({ layout, onSave, onClose }: BrokerColumnSettingsDialogProps) => {
    const [columns, setColumns] = useState(layout.columns);
    const [summary, setSummary] = useState(layout.summary);
    return (
      <TitledDialog open onClose={onClose} title="Customize Broker Columns" maxWidth="sm">
        <DialogContent sx={{ pt: 1.5 }}>
          <Typography variant="body2" sx={{ mb: 1.5, color: 'text.secondary' }}>
            Drag columns to reorder or toggle visibility with checkboxes
          </Typography>
          <Typography component="h3" sx={{ fontWeight: 600 }}>
            Configure Summary Bar Fields
          </Typography>
          <Box
            sx={{
              display: 'grid',
              gridTemplateColumns: 'repeat(auto-fill, minmax(128px, 1fr))',
              gap: 1,
              mt: 1,
              mb: 2,
            }}
          >
            {(Object.keys(SUMMARY_LABELS) as (keyof BrokerSummarySettings)[]).map((flag) => (
              <FormControlLabel
                key={flag}
                label={SUMMARY_LABELS[flag]}
                control={
                  <Checkbox
                    checked={summary[flag]}
                    onChange={(_, isOn) => setSummary({ ...summary, [flag]: isOn })}
                  />
                }
              />
            ))}
          </Box>
          <ColumnList columns={columns} onChange={setColumns} />
        </DialogContent>
        <DialogActions sx={{ px: 2.5, py: 2 }}>
          <Button onClick={() => onSave()}>Reset Changes</Button>
          <Button variant="contained" onClick={() => onSave({ columns, summary })}>
            Save Changes
          </Button>
        </DialogActions>
      </TitledDialog>
    );
  },
);
