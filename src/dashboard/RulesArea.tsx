import ExpandMore from '@mui/icons-material/ExpandMore';
import Accordion from '@mui/material/Accordion';
import AccordionDetails from '@mui/material/AccordionDetails';
import AccordionSummary from '@mui/material/AccordionSummary';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import { useQueryClient } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { useWhenChanged } from '../model/page';
import { deleteAllRules } from '../rules/page';
import { ActiveRules, ATMStraddlePriceSLTarget, MTMPrice, RenderRulesCard } from '../rulescreens/page';
import { useUpsertSettings } from '../shell/account/page';
import { PositionNetValue, type PositionValueType } from '../trading/page';

const ActiveRulesPanel = () => {
  const cache = useQueryClient();
  const savingSettings = useUpsertSettings();
  return (
    <Box sx={{ position: 'relative' }}>
      <Accordion defaultExpanded>
        <AccordionSummary expandIcon={<ExpandMore />}>Active Rules</AccordionSummary>
        <AccordionDetails sx={{ px: 1, pt: 0, pb: 0.5 }}>
          <ActiveRules />
        </AccordionDetails>
      </Accordion>
      {/* The button lies over the header, not in it, because the header is a button itself. */}
      <Button
        size="small"
        variant="outlined"
        color="error"
        onClick={() => deleteAllRules(cache, savingSettings)}
        sx={{ position: 'absolute', top: 8, right: 44 }}
      >
        Delete All Rules
      </Button>
    </Box>
  );
};

/** Answers whether the row of cards has wrapped: then some card stands lower than the first. */
const useWrapped = (valueType: PositionValueType) => {
  const row = useRef<HTMLDivElement>(null);
  const [isWrapped, setIsWrapped] = useState(false);
  // Another value type makes its card wider or narrower.
  useWhenChanged([valueType], () => {
    const look = () => {
      const [first, ...others] = [...(row.current?.children ?? [])] as HTMLElement[];
      setIsWrapped(others.some((card) => card.offsetTop > (first?.offsetTop ?? 0)));
    };
    look();
    window.addEventListener('resize', look);
    return () => window.removeEventListener('resize', look);
  });
  return { row, isWrapped };
};

/** The rules, and the cards that guard the whole book. */
export const RulesArea = () => {
  const [valueType, setValueType] = useState<PositionValueType>('margin');
  const { row, isWrapped } = useWrapped(valueType);
  return (
    <Stack spacing={1} sx={{ minWidth: 0 }}>
      <RenderRulesCard />
      <ActiveRulesPanel />
      <Stack ref={row} direction="row" sx={{ flexWrap: 'wrap', gap: 1, '& > *': { flex: '1 1 0' } }}>
        <ATMStraddlePriceSLTarget />
        <MTMPrice />
        <PositionNetValue valueType={valueType} setValueType={setValueType} isWrapped={isWrapped} />
      </Stack>
    </Stack>
  );
};
