import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import DialogActions from '@mui/material/DialogActions';
import Stack from '@mui/material/Stack';
import Table from '@mui/material/Table';
import TableBody from '@mui/material/TableBody';
import TableCell from '@mui/material/TableCell';
import TableContainer from '@mui/material/TableContainer';
import TableHead from '@mui/material/TableHead';
import TableRow from '@mui/material/TableRow';
import Typography from '@mui/material/Typography';
import { useQueryClient } from '@tanstack/react-query';
import { useLayoutEffect, useState } from 'react';
import type { BrokerMultiplierUpdate } from '../../execution';
import {
  enabledFamilyEntries,
  entryMargin,
  getAutoMultipliers,
  type MultiplierEntry,
  primaryEntry,
} from '../../execution/page';
import { type ContractExpirations, positionsStoryKey } from '../../model';
import { useWhenChanged } from '../../model/page';
import { uncopiedText } from '../../rules/page';
import { ipcBridge } from '../../shell/bridge/page';
import { BulkRow } from './BulkRow';
import { type BulkMultiplierRow, bulkRowOf, nameWithId, rowWithAuto, updateOf } from './bulkRows';
import { FigureField, isRefusedCustom, isRefusedMultiplier, TitledDialog, type Typed } from './pieces';
import { multipliersOf, tellWhatStays } from './withAuto';

interface BulkMultiplierModalProps {
  open: boolean;
  onClose: () => void;
  brokers?: readonly MultiplierEntry[];
  initialPrimaryMargin?: number;
  indexContractExpirations?: ContractExpirations;
  /** Saves the multipliers; without it the main window does. When saving fails, the dialog stays open. */
  onSave?: (updates: BrokerMultiplierUpdate[]) => unknown;
}

const COLUMNS = ['Broker', 'Margin (₹)', 'Auto Option', 'Multiplier (Base)', 'Custom Nifty', 'Custom Sensex'];

const sendToMainWindow = (updates: BrokerMultiplierUpdate[]) =>
  ipcBridge()?.send('update-broker-multiplier', updates);

/** The rows are built only when the dialog opens, because the list of accounts goes on changing meanwhile. */
const useBulkRows = (props: BulkMultiplierModalProps) => {
  const { open, brokers = [], initialPrimaryMargin = 0, indexContractExpirations: contracts } = props;
  const cache = useQueryClient();
  const [primaryMargin, setPrimaryMargin] = useState<Typed>(0);
  const [rows, setRows] = useState<BulkMultiplierRow[]>([]);
  const build = () => {
    if (!open) return;
    const primary = primaryEntry(brokers);
    const ofPrimary =
      initialPrimaryMargin > 0 ? initialPrimaryMargin : primary ? entryMargin(cache, primary) : 0;
    setPrimaryMargin(ofPrimary);
    setRows(
      enabledFamilyEntries(brokers).map((entry) => {
        const margin = entryMargin(cache, entry);
        const held =
          'positions' in entry ? entry.positions : cache.getQueryData(positionsStoryKey(entry.id))?.data;
        return bulkRowOf(entry, margin, getAutoMultipliers(ofPrimary, margin, contracts), held ?? []);
      }),
    );
  };
  useWhenChanged([open], build, useLayoutEffect);
  const autoOf = ({ margin }: BulkMultiplierRow) => getAutoMultipliers(primaryMargin, margin, contracts);
  return { primaryMargin, setPrimaryMargin, rows, setRows, autoOf };
};

const NoRows = () => (
  <Box sx={{ py: 5, textAlign: 'center' }}>
    <Typography sx={{ fontWeight: 600 }}>No enabled secondary brokers found.</Typography>
    <Typography variant="body2" sx={{ color: 'text.secondary' }}>
      Ensure secondary brokers have Family Account enabled to set multipliers.
    </Typography>
  </Box>
);

/** Sets the multipliers of all enabled family accounts at once. */
export const BulkMultiplierModal = (props: BulkMultiplierModalProps) => {
  const { open, onClose, brokers = [], onSave = sendToMainWindow } = props;
  const { primaryMargin, setPrimaryMargin, rows, setRows, autoOf } = useBulkRows(props);
  const [isSaving, setIsSaving] = useState(false);
  const enabledCount = enabledFamilyEntries(brokers).length;
  const primary = primaryEntry(brokers);
  const updates = rows.map(updateOf);
  const hasRefused = updates.some(
    ({ multiplier, nifty_multiplier, sensex_multiplier }) =>
      isRefusedMultiplier(multiplier) || [nifty_multiplier, sensex_multiplier].some(isRefusedCustom),
  );

  const applyAuto = (chosen: BulkMultiplierRow[]) => {
    const given = new Map(chosen.map((row) => [row, multipliersOf(autoOf(row))]));
    setRows(rows.map((row) => (given.has(row) ? rowWithAuto(row, given.get(row)!) : row)));
    tellWhatStays([...given].map(([{ label }, auto]) => [label, auto]));
  };

  const saveBulkMultipliers = async () => {
    if (isSaving) return;
    setIsSaving(true);
    try {
      await onSave(updates);
      onClose();
    } catch (failure) {
      console.error('Failed to save bulk multipliers:', failure);
    } finally {
      setIsSaving(false);
    }
  };

  return (
    <TitledDialog
      open={open}
      onClose={onClose}
      title="Bulk Broker Multipliers"
      badge={`${enabledCount} Enabled Secondary Brokers`}
      maxWidth="lg"
    >
      <Stack
        direction="row"
        sx={{ alignItems: 'center', gap: 2, px: 2.5, py: 1.5, bgcolor: 'action.selected' }}
      >
        <div>
          <Typography sx={{ fontWeight: 600 }}>Primary Master Margin</Typography>
          {primary && (
            <Typography variant="body2" sx={{ color: 'text.secondary' }}>
              Master: {nameWithId(primary)}
            </Typography>
          )}
        </div>
        <FigureField
          name="Primary Master Margin"
          size="medium"
          value={primaryMargin}
          onEdit={setPrimaryMargin}
        />
        <Button
          variant="outlined"
          color="secondary"
          disabled={enabledCount === 0}
          onClick={() => applyAuto(rows)}
          sx={{ ml: 'auto' }}
        >
          Auto All Brokers (Sensex & Nifty)
        </Button>
      </Stack>
      {rows.length === 0 ? (
        <NoRows />
      ) : (
        <TableContainer sx={{ maxHeight: 480, px: 1.25 }}>
          <Table stickyHeader>
            <TableHead>
              <TableRow>
                {COLUMNS.map((title) => (
                  <TableCell key={title}>{title}</TableCell>
                ))}
              </TableRow>
            </TableHead>
            <TableBody>
              {rows.map((row, place) => (
                <BulkRow
                  key={row.id}
                  row={row}
                  auto={autoOf(row)}
                  onAuto={() => applyAuto([row])}
                  onEdit={(change) => setRows(rows.with(place, { ...row, ...change }))}
                />
              ))}
            </TableBody>
          </Table>
        </TableContainer>
      )}
      <DialogActions sx={{ px: 2.5, py: 2 }}>
        <Typography variant="body2" sx={{ flex: 1, color: 'text.secondary' }}>
          {rows.length} broker(s) configured. Clicking Confirm applies all multiplier changes immediately.{' '}
          {uncopiedText(rows.map((row) => ({ ...row, terms: updateOf(row) })))}
        </Typography>
        <Button disabled={isSaving} onClick={onClose}>
          Cancel
        </Button>
        <Button
          variant="contained"
          disabled={rows.length === 0 || hasRefused}
          startIcon={isSaving && <CircularProgress size={14} color="inherit" />}
          onClick={saveBulkMultipliers}
        >
          {isSaving ? 'Saving...' : 'Confirm & Save All'}
        </Button>
      </DialogActions>
    </TitledDialog>
  );
};
