import Divider from '@mui/material/Divider';
import Stack from '@mui/material/Stack';
import { useState } from 'react';
import { useInstrumentStoreContext } from '../model/page';
import type { PremiumRule } from '../rules';
import {
  ActiveCalendar,
  ActiveChurning,
  ActiveRatio,
  AtmRule,
  Calendar,
  Churning,
  MultiLegsEntry,
  Pair,
  Ratio,
  TimeBasedEntry,
} from '../rulescreens/page';
import { CustomOrders, PrebuiltStrategies } from '../strategies/page';
import { StraddleTable, StrangleTable } from '../trading/page';
import { InfoInlineLabel } from '../ui/page';

const Section = ({ title, info }: { title: string; info: string }) => (
  <Divider>
    <InfoInlineLabel label={title} info={info} />
  </Divider>
);

const multiLegInfo = [
  'Select a starting point (ATM, ITM, or OTM). Enter the number of strikes to generate multiple legs (CE & PE) at each level. For example, ATM with 3 strikes = 6 legs (ATM CE/PE, OTM+1 CE/PE,',
  'OTM+2',
  'CE/PE) and Hedge Distance will be applied to Last',
  'Legs.',
].join('\u00a0');

/** What the chosen strategy tab shows. */
export const StrategyPanel = () => {
  const { strategyGroup, instrumentName, instrumentExpiry, displayRowMultiplier } =
    useInstrumentStoreContext();
  const [calendarRule, setCalendarRule] = useState<PremiumRule | null>(null);
  const [ratioRule, setRatioRule] = useState<PremiumRule | null>(null);
  const chain = { instrumentName, instrumentExpiry, displayRowMultiplier };

  switch (strategyGroup) {
    // The chains begin anew with each underlying, because a cell that was selected in one does not exist in the next.
    case 'straddle':
      return <StraddleTable key={instrumentName} {...chain} />;
    case 'strangle':
      return <StrangleTable key={instrumentName} {...chain} />;
    case 'custom':
      return <CustomOrders />;
    case 'prebuilt':
      return <PrebuiltStrategies />;
    case 'pair':
      return <Pair />;
    case 'entry':
      return (
        <Stack spacing={1}>
          <TimeBasedEntry />
          <Section
            title="ATM/Spot/Synth. wise entry"
            info="When Selected Type (ATM/Spot/Synthetic) reaches entry price, strike will execute orders."
          />
          <AtmRule />
          <Section title="Multi-leg strategy" info={multiLegInfo} />
          <MultiLegsEntry />
        </Stack>
      );
    case 'calendar':
      return (
        <Stack spacing={1}>
          <Calendar rule={calendarRule} setRule={setCalendarRule} />
          <Section title="Active Rules" info="Active Calendar Rules" />
          <ActiveCalendar setRule={setCalendarRule} />
        </Stack>
      );
    case 'ratio':
      return (
        <Stack spacing={1}>
          <Ratio rule={ratioRule} setRule={setRatioRule} />
          <Section title="Active Rules" info="Active Ratio Rules" />
          <ActiveRatio setRule={setRatioRule} />
        </Stack>
      );
    case 'churning':
      return (
        <Stack spacing={1}>
          <Churning />
          <Section title="Active Rules" info="Active Churning Rules" />
          <ActiveChurning />
        </Stack>
      );
    default:
      return null;
  }
};
