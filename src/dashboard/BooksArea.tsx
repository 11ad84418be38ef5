import Notifications from '@mui/icons-material/Notifications';
import Refresh from '@mui/icons-material/Refresh';
import Timeline from '@mui/icons-material/Timeline';
import ViewColumn from '@mui/icons-material/ViewColumn';
import Box from '@mui/material/Box';
import Card from '@mui/material/Card';
import Stack from '@mui/material/Stack';
import Tab from '@mui/material/Tab';
import Tabs from '@mui/material/Tabs';
import Tooltip from '@mui/material/Tooltip';
import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, Suspense, useState } from 'react';
import { SyntheticFutureBox } from '../marketdata/page';
import { setting } from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { allPositionsKey } from '../orderupdates';
import { useUserSettings } from '../shell/account/page';
import { inDesktop } from '../shell/bridge/page';
import { PayOffGraph } from '../strategies/page';
import { OrderBook, PositionsAccordions, TimeBasedExitAll, TradeBook } from '../trading/page';
import { ToolLine } from '../ui/page';
import { MTMHistory } from './mtmwindow/MTMHistory';
import { ErrorNotificationCount } from './notifications/ErrorNotificationCount';
import { ErrorNotificationListing } from './notifications/ErrorNotificationListing';
import { PositionBrokerSelect } from './PositionBrokerSelect';
import { useSatelliteWindows } from './satelliteWindows';
import { CasBox } from './toolbar/CasBox';
import { OrderCount } from './toolbar/OrderCount';
import { PayoffIcon } from './toolbar/PayoffIcon';
import { ReconcileButton } from './toolbar/ReconcileButton';
import { ToolbarButton } from './toolbar/ToolbarButton';

const Book = ({ children }: { children: ReactNode }) => (
  <Card variant="outlined" sx={{ p: 0, gap: 0 }}>
    {children}
  </Card>
);

/** Positions, orders, trades and notices, with the tools that act on the whole book. */
export const BooksArea = () => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: settings } = useUserSettings();
  const { openMtmHistoryWindow } = useSatelliteWindows();
  const [tab, setTab] = useState('position');
  const [isColumnDialogOpen, setIsColumnDialogOpen] = useState(false);
  const [isPayoffOpen, setIsPayoffOpen] = useState(false);
  const [isMtmOpen, setIsMtmOpen] = useState(false);

  const refreshPositions = () => void cache.invalidateQueries({ queryKey: allPositionsKey });
  // The dialog is a part of the positions' tab.
  const customizeColumns = () => {
    setTab('position');
    setIsColumnDialogOpen(true);
  };
  return (
    <>
      <ToolLine>
        <div>
          <Tabs value={tab} onChange={(_, value: string) => setTab(value)}>
            <Tab
              value="position"
              label="Positions"
              iconPosition="end"
              icon={<Refresh titleAccess="Refresh" onClick={refreshPositions} />}
            />
            <Tab
              value="order"
              label={
                <Stack component="span" direction="row" sx={{ alignItems: 'center', gap: 0.75 }}>
                  Order Book <OrderCount />
                </Stack>
              }
            />
            <Tab value="trade" label="Trade Book" />
            <Tab
              value="notifications"
              aria-label="Notifications"
              icon={
                <Tooltip title="Notifications">
                  <span>
                    <ErrorNotificationCount>
                      <Notifications />
                    </ErrorNotificationCount>
                  </span>
                </Tooltip>
              }
            />
          </Tabs>
          <PositionBrokerSelect />
        </div>
        <Box sx={{ '& .MuiTextField-root': { width: 96 } }}>
          <SyntheticFutureBox />
          <CasBox />
          {!primaryBroker.isPaperTrade && <ReconcileButton />}
          {!setting(settings, 'hide_pnl') && (
            <ToolbarButton
              title="MTM History Graph"
              onClick={() => (inDesktop() ? openMtmHistoryWindow() : setIsMtmOpen(true))}
            >
              <Timeline />
            </ToolbarButton>
          )}
          <PayoffIcon setOpen={setIsPayoffOpen} />
          <ToolbarButton title="Customize Columns" onClick={customizeColumns}>
            <ViewColumn />
          </ToolbarButton>
          <TimeBasedExitAll />
        </Box>
      </ToolLine>
      {isPayoffOpen && <PayOffGraph open={isPayoffOpen} setOpen={setIsPayoffOpen} />}
      {isMtmOpen && <MTMHistory open={isMtmOpen} setOpen={setIsMtmOpen} />}
      {/* Each tab has its own `Suspense`: a grid that was hidden while other code loaded would come back blank. */}
      <Suspense key={tab}>
        {tab === 'position' && (
          <PositionsAccordions modalOpen={isColumnDialogOpen} setModalOpen={setIsColumnDialogOpen} />
        )}
        {tab === 'order' && (
          <Book>
            <OrderBook />
          </Book>
        )}
        {tab === 'trade' && (
          <Book>
            <TradeBook />
          </Book>
        )}
        {tab === 'notifications' && (
          <Book>
            <ErrorNotificationListing />
          </Book>
        )}
      </Suspense>
    </>
  );
};
