import MenuBook from '@mui/icons-material/MenuBook';
import RestartAlt from '@mui/icons-material/RestartAlt';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Chip from '@mui/material/Chip';
import Stack from '@mui/material/Stack';
import Tab from '@mui/material/Tab';
import Tabs from '@mui/material/Tabs';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { useOrderStoreContext } from '../../model/page';
import { readable } from '../../ui/page';
import { CATEGORY_TABS, STRATEGY_CATEGORIES } from '../catalogue/categories';
import { LegEditor } from '../legs/LegEditor';
import { useLegContract } from '../legs/useLegContract';
import type { StrategyCategory, StrategyDefinition } from '../records';
import { LearnDialog } from './LearnDialog';
import { NetPremiumDisplay } from './NetPremiumDisplay';
import { StrategyTile } from './StrategyTile';
import { useStrategyLegs } from './useStrategyLegs';

const firstOf = (category: StrategyCategory) => STRATEGY_CATEGORIES[category][0]!;

const TILE_COLUMNS = {
  xs: 'repeat(3, minmax(0, 1fr))',
  sm: 'repeat(4, minmax(0, 1fr))',
  md: 'repeat(5, minmax(0, 1fr))',
};

interface CatalogueProps {
  selected: StrategyDefinition;
  onSelect: (strategy: StrategyDefinition) => void;
}

const Catalogue = ({ selected, onSelect }: CatalogueProps) => {
  const [isHelpOpen, setIsHelpOpen] = useState(false);
  return (
    <>
      <Stack direction="row" sx={{ alignItems: 'center', justifyContent: 'space-between', gap: 1 }}>
        <Tabs
          variant="scrollable"
          value={selected.category}
          onChange={(_, category) => onSelect(firstOf(category))}
        >
          {CATEGORY_TABS.map(({ id, label }) => (
            <Tab key={id} value={id} label={label} />
          ))}
        </Tabs>
        <Button
          size="small"
          color="secondary"
          startIcon={<MenuBook />}
          onClick={() => setIsHelpOpen(true)}
          sx={{ flexShrink: 0 }}
        >
          Learn Options Strategies
        </Button>
      </Stack>
      <Box sx={{ display: 'grid', gap: 0.75, gridTemplateColumns: TILE_COLUMNS }}>
        {STRATEGY_CATEGORIES[selected.category].map((strategy) => (
          <StrategyTile
            key={strategy.id}
            strategy={strategy}
            isSelected={strategy === selected}
            onSelect={() => onSelect(strategy)}
          />
        ))}
      </Box>
      <LearnDialog open={isHelpOpen} onClose={() => setIsHelpOpen(false)} selected={selected} />
    </>
  );
};

/** The ready-made strategies: the trader picks one, edits its legs and places them with one press. */
export const PrebuiltStrategies = () => {
  const [strategy, setStrategy] = useState(firstOf('Bullish'));
  const contract = useLegContract();
  const { hedgeFlag } = useOrderStoreContext();
  const { legs, setLegs, resetLegs, isOnHold, hasNoAtm } = useStrategyLegs(strategy.id, contract);
  const select = (chosen: StrategyDefinition) => {
    setStrategy(chosen);
    resetLegs();
  };

  return (
    <Stack sx={{ gap: 1, bgcolor: 'inherit' }}>
      <Catalogue selected={strategy} onSelect={select} />
      <Stack sx={{ gap: 0.5, p: 1, border: 1, borderColor: 'divider', borderRadius: 1, bgcolor: 'inherit' }}>
        <Stack direction="row" sx={{ alignItems: 'center', gap: 1 }}>
          <strategy.icon width={24} height={18} />
          <Typography component="h3" sx={{ fontWeight: 700 }}>
            {strategy.name}
          </Typography>
          <Chip size="small" label={`${legs.length} ${legs.length === 1 ? 'Leg' : 'Legs'}`} />
          {hasNoAtm && (
            <Typography
              variant="body2"
              sx={({ palette }) => ({ fontWeight: 600, color: readable.warning(palette.mode) })}
            >
              No ATM strike yet: choose the strikes
            </Typography>
          )}
          {hedgeFlag && (
            <Typography variant="body2" color="textSecondary">
              Placed as shown, without hedges
            </Typography>
          )}
          <Button size="small" startIcon={<RestartAlt />} onClick={resetLegs} sx={{ ml: 'auto' }}>
            Reset to ATM Strikes
          </Button>
        </Stack>
        <LegEditor
          screen="prebuilt"
          contract={contract}
          legs={legs}
          setLegs={setLegs}
          isOnHold={isOnHold || hasNoAtm}
          netPremium={<NetPremiumDisplay orders={legs} />}
        />
      </Stack>
    </Stack>
  );
};
