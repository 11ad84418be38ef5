import Box from '@mui/material/Box';
import Card from '@mui/material/Card';
import GlobalStyles from '@mui/material/GlobalStyles';
import { BrokerMarketSubscription } from '../marketdata/page';
import { MultiBrokerSubscriptions } from '../orderupdates/page';
import { RulesRunner, TickRules } from '../rules/page';
import { PaperLimitOrders } from '../trading/page';
import { NoticesInFooter, useUtilityStoreContext } from '../ui/page';
import { BooksArea } from './BooksArea';
import { RulesArea } from './RulesArea';
import { StrategyPanel } from './StrategyPanel';
import { DashboardSettingsBar } from './settingsBar/DashboardSettingsBar';
import { useInstrumentLists } from './useInstrumentLists';

/** The page always has its scroll bar. One that came with a further position would push every button aside. */
const scrollBarStays = <GlobalStyles styles={{ html: { overflowY: 'scroll' } }} />;

/** The trading day on one screen. While it is there, prices and order updates flow and the rules act. */
export const Dashboard = () => {
  const instruments = useInstrumentLists();
  const { showStrip } = useUtilityStoreContext();
  return (
    <Box
      component="main"
      sx={{
        display: 'flex',
        flexDirection: 'column',
        gap: 0.75,
        px: 1,
        pb: 1,
        pt: showStrip ? '80px' : '60px',
      }}
    >
      <NoticesInFooter />
      {scrollBarStays}
      {instruments && <BrokerMarketSubscription {...instruments} />}
      <TickRules />
      <RulesRunner />
      <PaperLimitOrders />
      <Box
        sx={{
          display: 'grid',
          gap: 1,
          // The two halves stand side by side only where the widest chain has room for all its figures.
          gridTemplateColumns: { xs: 'minmax(0, 1fr)', lg: 'minmax(0, 1fr) minmax(656px, 1fr)' },
        }}
      >
        <RulesArea />
        {/* This card is as high with many rules as with none: a rule that has acted must not move the positions. */}
        <Card
          variant="outlined"
          sx={{
            contain: { lg: 'size' },
            minWidth: 0,
            minHeight: { lg: 379 },
            overflowY: 'auto',
            p: 1,
            gap: 1,
          }}
        >
          <DashboardSettingsBar />
          <StrategyPanel />
        </Card>
      </Box>
      <BooksArea />
      <MultiBrokerSubscriptions />
    </Box>
  );
};
