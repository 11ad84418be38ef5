import Box from '@mui/material/Box';
import Card from '@mui/material/Card';
import GlobalStyles from '@mui/material/GlobalStyles';
import { BrokerMarketSubscription } from '../marketdata/page';
import { MultiBrokerSubscriptions } from '../orderupdates/page';
import { TickRules } from '../rules/page';
import { PaperLimitOrders } from '../trading/page';
import { useUtilityStoreContext } from '../ui/page';
import { BooksArea } from './BooksArea';
import { RulesArea } from './RulesArea';
import { StrategyPanel } from './StrategyPanel';
import { DashboardSettingsBar } from './settingsBar/DashboardSettingsBar';
import { useInstrumentLists } from './useInstrumentLists';

/** Notices come over the list of active rules, which is only read: they must cover nothing that is clicked. */
const noticePlace = (
  <GlobalStyles
    styles={{
      '.notistack-SnackbarContainer.notistack-SnackbarContainer': { top: 220, left: 8, bottom: 'auto' },
    }}
  />
);

/** The trading day on one screen. While it is there, prices and order updates flow and stop losses act. */
export const Dashboard = () => {
  const instruments = useInstrumentLists();
  const { showStrip } = useUtilityStoreContext();
  return (
    <Box
      component="main"
      sx={{
        display: 'flex',
        flexDirection: 'column',
        gap: 1,
        px: 1,
        // At the end of the page the community button, which is higher than the footer, covers nothing.
        pb: 3,
        pt: showStrip ? '80px' : '60px',
      }}
    >
      {noticePlace}
      {instruments && <BrokerMarketSubscription {...instruments} />}
      <TickRules />
      <PaperLimitOrders />
      <Box
        sx={{
          display: 'grid',
          gap: 1,
          // Side by side only where the widest chain has room for all its figures.
          gridTemplateColumns: { xs: 'minmax(0, 1fr)', lg: 'minmax(0, 1fr) minmax(656px, 1fr)' },
        }}
      >
        <RulesArea />
        <Card variant="outlined" sx={{ minWidth: 0, minHeight: { lg: 379 }, p: 1, gap: 1 }}>
          <DashboardSettingsBar />
          <StrategyPanel />
        </Card>
      </Box>
      <BooksArea />
      <MultiBrokerSubscriptions />
    </Box>
  );
};
