import Box from '@mui/material/Box';
import Card from '@mui/material/Card';
import { keyframes, styled } from '@mui/material/styles';
import Tab from '@mui/material/Tab';
import Tabs from '@mui/material/Tabs';
import { useEffect } from 'react';
import { storedDefaultRule } from '../../model';
import { setLocalStorageData, useInstrumentStoreContext } from '../../model/page';
import {
  isPriceRuleLine,
  useAreCopyRulesOffered,
  useAutoDelta,
  useMtmMultiplierRule,
  useRulesDesc,
} from '../../rules/page';
import { green } from '../../ui/page';
import { AutoDelta } from '../autoDelta/AutoDelta';
import { MtmMultiplierEntry } from '../mtmRules/MtmMultiplierEntry';
import { PriceRules } from '../price/PriceRules';
import { RollingRules } from '../rolling/RollingRules';

const blink = keyframes({ '50%': { opacity: 0.4 } });

const Dot = styled('span')(({ theme }) => ({
  width: 8,
  height: 8,
  borderRadius: '50%',
  backgroundColor: green.E1(theme.palette.mode),
  animation: `${blink} 1s infinite`,
}));

const marked = (isActive: boolean) =>
  isActive ? ({ icon: <Dot role="img" aria-label="active" />, iconPosition: 'end' } as const) : {};

/**
 * The area of the forms has a fixed height: one that followed the rows would move the positions whenever a rule has
 * acted. Rows that do not fit scroll, but the reason why one was refused stays in view.
 */
const formArea = {
  height: 92,
  // Where the cards below stand in one row, both halves of the dashboard end together.
  '@media (width >= 1700px)': { height: 105 },
  overflowY: 'auto',
  scrollbarGutter: 'stable',
  px: 0.5,
  pt: 0.5,
  backgroundColor: 'inherit',
  '& > [role=alert]': { position: 'sticky', bottom: 0, zIndex: 1, backgroundColor: 'inherit' },
};

/** The forms of the rules that act on the whole book. */
export const RenderRulesCard = () => {
  const { defaultRule, setDefaultRule } = useInstrumentStoreContext();
  const areCopyRulesOffered = useAreCopyRulesOffered();
  const { data: descriptions = [] } = useRulesDesc();
  const { data: autoDelta } = useAutoDelta();
  const { data: mtmRules = [] } = useMtmMultiplierRule();
  const tab = defaultRule === 'mtmMultiplier' && !areCopyRulesOffered ? 'rolling' : defaultRule;
  useEffect(() => setDefaultRule(tab), [tab, setDefaultRule]);

  return (
    <Card sx={{ p: 1, gap: 0.5 }}>
      <Tabs
        value={tab}
        onChange={(_, value: string) => {
          setDefaultRule(value);
          setLocalStorageData(storedDefaultRule, value);
        }}
        variant="scrollable"
        scrollButtons="auto"
        aria-label="Rules"
      >
        <Tab value="rolling" label="Rolling Rules" />
        <Tab value="price" label="Price Rules" />
        <Tab value="autoDelta" label="Auto Delta" {...marked(Object.keys(autoDelta ?? {}).length > 0)} />
        {areCopyRulesOffered && (
          <Tab value="mtmMultiplier" label="MTM Rule" {...marked(mtmRules.length > 0)} />
        )}
      </Tabs>
      <Box role="tabpanel" sx={formArea}>
        {tab === 'rolling' && <RollingRules isAnyPriceRuleActive={descriptions.some(isPriceRuleLine)} />}
        {tab === 'price' && <PriceRules />}
        {tab === 'autoDelta' && <AutoDelta />}
        {tab === 'mtmMultiplier' && <MtmMultiplierEntry />}
      </Box>
    </Card>
  );
};
