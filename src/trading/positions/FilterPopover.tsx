import ChevronRight from '@mui/icons-material/ChevronRight';
import ExpandMore from '@mui/icons-material/ExpandMore';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Checkbox from '@mui/material/Checkbox';
import IconButton from '@mui/material/IconButton';
import Popover from '@mui/material/Popover';
import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { defaultFilters, userSettingsKey } from '../../model';
import { saveExpiryFilters, useOrderStoreContext } from '../../model/page';
import { useUpsertSettings } from '../../shell/account/page';
import {
  type BoxState,
  type HeldUnderlying,
  type ShownPositions,
  showEverything,
  stateOfAll,
  stateOfUnderlying,
  switchAll,
  switchExpiry,
  switchUnderlying,
  withHeld,
} from './positionFilters';

/** A reset changes the grids only once the popover has gone. */
const RESET_DELAY_MS = 100;

const useStoreFilters = () => {
  const cache = useQueryClient();
  const { setInstrumentFilters, setExpiryFilters } = useOrderStoreContext();
  const { mutate: saveSettings } = useUpsertSettings();
  return ({ instrumentFilters, expiryFilters }: ShownPositions) => {
    setInstrumentFilters(instrumentFilters);
    setExpiryFilters(expiryFilters);
    saveExpiryFilters(expiryFilters);
    const instrumentFilter = JSON.stringify(instrumentFilters);
    cache.setQueryData(userSettingsKey, (settings) => ({ ...settings, instrumentFilter }));
    saveSettings({ instrumentFilter });
  };
};

interface FilterPopoverProps {
  anchorEl: HTMLElement;
  onClose: () => void;
  held: HeldUnderlying[];
  stored: ShownPositions;
  /** Underlyings that show their expiries. */
  expanded: string[];
  setExpanded: (underlyings: string[]) => void;
}

/** Chooses the underlyings and expiries that the positions screen shows and its bulk actions trade. */
export const FilterPopover = ({
  anchorEl,
  onClose,
  held,
  stored,
  expanded,
  setExpanded,
}: FilterPopoverProps) => {
  const storeFilters = useStoreFilters();
  const [draft, setDraft] = useState({ stored, held, shown: withHeld(stored, held) });
  // When the stored filters or the positions change elsewhere, the unsaved choice begins anew.
  const isOutdated = draft.stored !== stored || draft.held !== held;
  const shown = isOutdated ? withHeld(stored, held) : draft.shown;
  const change = (next: ShownPositions) => setDraft({ stored, held, shown: next });

  const toggleExpiries = (name: string) =>
    setExpanded(expanded.includes(name) ? expanded.filter((other) => other !== name) : [...expanded, name]);
  const reset = () => {
    const everything = { ...showEverything(held), instrumentFilters: defaultFilters };
    setTimeout(() => storeFilters(everything), RESET_DELAY_MS);
    onClose();
  };
  const save = () => {
    storeFilters(shown);
    onClose();
  };
  return (
    <Popover
      open
      anchorEl={anchorEl}
      anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
      onClose={onClose}
      slotProps={{ paper: { sx: { minWidth: 210, maxHeight: 440, p: 0.5 } } }}
    >
      <Row state={stateOfAll(shown, held)} name="ALL" onToggle={() => change(switchAll(shown, held))}>
        ALL
      </Row>
      {held.map((underlying) => {
        const { instrument, expiries } = underlying;
        const isExpanded = expanded.includes(instrument);
        const state = stateOfUnderlying(shown, underlying);
        return (
          <Box key={instrument}>
            <Row
              state={state}
              name={instrument}
              onToggle={() => change(switchUnderlying(shown, underlying))}
              onPress={() => toggleExpiries(instrument)}
              start={
                <IconButton
                  edge="start"
                  aria-label={`Expiries of ${instrument}`}
                  aria-expanded={isExpanded}
                  sx={{ width: 20, height: 20, m: 0 }}
                >
                  {isExpanded ? <ExpandMore /> : <ChevronRight />}
                </IconButton>
              }
            >
              <Box
                component="span"
                sx={state === 'off' ? { color: 'text.disabled' } : { fontWeight: 'bold' }}
              >
                {instrument}
              </Box>
            </Row>
            {isExpanded &&
              expiries.map(({ expiry, key }) => (
                <Row
                  key={key}
                  state={shown.expiryFilters[key] ? 'on' : 'off'}
                  name={`${instrument} ${expiry}`}
                  isDisabled={state === 'off'}
                  isIndented
                  onToggle={() => change(switchExpiry(shown, key))}
                >
                  {expiry}
                </Row>
              ))}
          </Box>
        );
      })}
      <Box sx={{ display: 'flex', justifyContent: 'space-between', gap: 1, p: 0.5 }}>
        <Button size="small" onClick={reset}>
          RESET
        </Button>
        <Button size="small" variant="contained" onClick={save}>
          SAVE
        </Button>
      </Box>
    </Popover>
  );
};

interface RowProps {
  state: BoxState;
  name: string;
  onToggle: () => void;
  /** A press beside the box; without it, such a press ticks the box. */
  onPress?: () => void;
  start?: ReactNode;
  isDisabled?: boolean;
  isIndented?: boolean;
  children: ReactNode;
}

const Row = ({
  state,
  name,
  onToggle,
  onPress = onToggle,
  start,
  isDisabled = false,
  isIndented,
  children,
}: RowProps) => (
  <Box
    onClick={isDisabled ? undefined : onPress}
    sx={{
      display: 'flex',
      alignItems: 'center',
      gap: 1,
      height: 32,
      px: 1,
      pl: isIndented ? 5 : 1,
      borderRadius: 1,
      opacity: isDisabled ? 0.5 : 1,
      ...(!isDisabled && { cursor: 'pointer', '&:hover': { backgroundColor: 'action.hover' } }),
    }}
  >
    {start}
    <Checkbox
      checked={state !== 'off'}
      indeterminate={state === 'mixed'}
      disabled={isDisabled}
      onClick={(event) => event.stopPropagation()}
      onChange={onToggle}
      slotProps={{ input: { 'aria-label': name } }}
    />
    {children}
  </Box>
);
