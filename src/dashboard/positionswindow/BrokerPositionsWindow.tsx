import Stack from '@mui/material/Stack';
import { styled } from '@mui/material/styles';
import { enqueueSnackbar } from 'notistack';
import { type Dispatch, useCallback, useMemo, useState } from 'react';
import { setting } from '../../model';
import { FOOTER_HEIGHT } from '../../ui/page';
import { AccountsTable } from './AccountsTable';
import { useLockedActions } from './actions';
import { BrokerColumnSettingsDialog } from './BrokerColumnSettingsDialog';
import { BrokerMultiplierPopover } from './BrokerMultiplierPopover';
import type { RowActions } from './BrokerRow';
import { BulkMultipliers } from './BulkMultipliers';
import { isPrimary } from './figures';
import {
  defaultLayout,
  loadBrokerColumns,
  loadBrokerSummarySettings,
  storeLayout,
  type WindowLayout,
} from './layout';
import { SummaryBar } from './SummaryBar';
import { Toolbar, type WindowDialog } from './Toolbar';
import { toneStyles } from './tones';
import type { WindowEvent, WindowState } from './windowState';

const Body = styled('main')(({ theme }) => ({
  display: 'flex',
  flexDirection: 'column',
  gap: theme.spacing(1.5),
  height: '100vh',
  padding: theme.spacing(1.5),
  paddingBottom: FOOTER_HEIGHT,
  ...toneStyles(theme),
}));

interface BrokerPositionsWindowProps {
  state: WindowState;
  dispatch: Dispatch<WindowEvent>;
}

/** All accounts side by side, with what can be done about them. */
export const BrokerPositionsWindow = ({ state, dispatch }: BrokerPositionsWindowProps) => {
  const { indexContractExpirations: contracts } = state;
  const accounts = useMemo(() => state.accounts.filter(({ isGap }) => !isGap), [state.accounts]);
  const hidesPnl = setting(state.userSettings, 'hide_pnl');
  const { locks, requestAutoReconcile, onExecuteExit } = useLockedActions();
  const [layout, setLayout] = useState(() => ({
    columns: loadBrokerColumns(),
    summary: loadBrokerSummarySettings(),
  }));
  const [dialog, setDialog] = useState<WindowDialog>();
  const [popover, setPopover] = useState<{ anchor: HTMLElement; accountId: number }>();
  const edited = accounts.find(({ brokerId }) => brokerId === popover?.accountId);
  if (popover && !edited) setPopover(undefined);

  const closeDialog = useCallback(() => setDialog(undefined), []);
  const closePopover = useCallback(() => setPopover(undefined), []);
  const saveLayout = useCallback((saved?: WindowLayout) => {
    storeLayout(saved);
    setLayout(saved ?? defaultLayout);
    setDialog(undefined);
    enqueueSnackbar('Column settings saved', { variant: 'success' });
  }, []);
  const actions = useMemo(
    (): RowActions => ({
      onExecuteExit,
      onToggleExpand: (place) => dispatch({ is: 'toggled', place }),
      onOpenMultiplierPopover: (anchor, accountId) => setPopover({ anchor, accountId }),
    }),
    [dispatch, onExecuteExit],
  );

  return (
    <Body>
      <Stack direction="row" sx={{ alignItems: 'center', flexWrap: 'wrap', columnGap: 2, rowGap: 1 }}>
        <SummaryBar accounts={accounts} summary={layout.summary} hidesPnl={hidesPnl} />
        <Toolbar
          isReconciling={locks.has('reconcile')}
          onReconcile={requestAutoReconcile}
          onOpen={setDialog}
          dispatch={dispatch}
        />
      </Stack>
      <AccountsTable
        state={state}
        columns={layout.columns}
        hidesPnl={hidesPnl}
        locks={locks}
        actions={actions}
      />
      {popover && edited && (
        <BrokerMultiplierPopover
          anchor={popover.anchor}
          account={edited}
          primaryMargin={Number(accounts.find(isPrimary)?.margins?.total) || 0}
          contracts={contracts}
          onClose={closePopover}
        />
      )}
      {dialog === 'multipliers' && (
        <BulkMultipliers
          accounts={accounts}
          contracts={contracts}
          dispatch={dispatch}
          onClose={closeDialog}
        />
      )}
      {dialog === 'columns' && (
        <BrokerColumnSettingsDialog layout={layout} onSave={saveLayout} onClose={closeDialog} />
      )}
    </Body>
  );
};
