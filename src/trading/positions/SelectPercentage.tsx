import Button from '@mui/material/Button';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import Tooltip from '@mui/material/Tooltip';
import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import {
  passesFilters,
  useAddAllPositions,
  useExitAddSelectedPosition,
  useExitAllPositions,
} from '../../execution/page';
import { positionsStoryKey, readSymbol } from '../../model';
import {
  getLocalStorageData,
  setLocalStorageData,
  useInstrumentStoreContext,
  useOrderStoreContext,
} from '../../model/page';
import { useBookExit, useIsExitTriggred, useRaiseExitFlag } from '../../rules/page';
import { isRefusedQuantity } from '../quantity/isRefusedQuantity';
import { QuantityField } from '../quantity/QuantityField';
import { useQuantityLimit } from '../quantity/useQuantityLimit';
import { steadyButton } from '../steadyButton';
import { storedCustomQtyValue, storedExitPercentage } from '../storedKeys';
import { useBulkPause } from './useBulkPause';

const percentages = [5, 10, 20, 25, 33, 50, 67, 75, 100];

/** Which positions a bulk action takes: all, or only the sold calls or the sold puts. */
export type ActionFilter = 'ALL' | 'CE' | 'PE';

interface SelectPercentageProps {
  /** Trading symbols of the ticked rows. If none is ticked, the buttons trade all positions that the filters leave. */
  selectedPositions: string[];
  actionFilter: ActionFilter;
}

/** Exits or enlarges many positions at once, by a share of each or by a number of units. */
export const SelectPercentage = ({ selectedPositions, actionFilter }: SelectPercentageProps) => {
  const cache = useQueryClient();
  const { primaryBroker } = useInstrumentStoreContext();
  const { instrumentFilters, expiryFilters } = useOrderStoreContext();
  const { data: isExitTriggred = false } = useIsExitTriggred();
  const raiseExitFlag = useRaiseExitFlag();
  const followBookExit = useBookExit();
  const { mutateAsync: exitAll } = useExitAllPositions();
  const { mutate: addAll } = useAddAllPositions();
  const selected = useExitAddSelectedPosition();
  const hasSelection = selectedPositions.length > 0;
  const pauses = { Exit: useBulkPause('Exit', hasSelection), Add: useBulkPause('Add', hasSelection) };
  const isAllowed = useQuantityLimit();
  const [percentage, setPercentage] = useState(() => getLocalStorageData(storedExitPercentage) ?? 100);
  const [customQuantity, setCustomQuantity] = useState(() => getLocalStorageData(storedCustomQtyValue) ?? '');

  const isPercentage = percentage !== 'custom';
  const quantity = isPercentage ? percentage / 100 : Number(customQuantity);

  const choosePercentage = (choice: typeof percentage) => {
    setPercentage(choice);
    setLocalStorageData(storedExitPercentage, choice);
  };
  const handleBulkCustomQtyChange = (text: string) => {
    setCustomQuantity(text);
    setLocalStorageData(storedCustomQtyValue, text);
  };

  /** The ticked rows of the chosen option type; nothing, and a notice, when there are none. */
  const chosenPositions = () => {
    const chosen = selectedPositions.filter(
      (symbol) => actionFilter === 'ALL' || readSymbol(symbol).type === actionFilter,
    );
    if (chosen.length > 0) return chosen;
    enqueueSnackbar(`No ${actionFilter} positions selected.`, { variant: 'warning' });
    return undefined;
  };

  /** Whether an exit of all positions leaves none open, so that no rule has anything left to watch. */
  const leavesNothing = () =>
    actionFilter === 'ALL' &&
    (cache.getQueryData(positionsStoryKey(primaryBroker.id))?.data ?? []).every(
      (row) => row.netQuantity === 0 || passesFilters(row, { instrumentFilters, expiryFilters }),
    );

  const trade = (action: 'Exit' | 'Add') => {
    const pause = pauses[action];
    const isExit = action === 'Exit';
    // The trader's own largest quantity does not limit exits.
    if (!isExit && !isAllowed(quantity, 0)) return;
    if (isRefusedQuantity(quantity) || !pause.begin()) return;
    const order = { isFilterPositions: true, isPercentage, [isExit ? 'exitQty' : 'addQty']: quantity };
    const context = { filter: instrumentFilters, expiryFilters };

    if (hasSelection) {
      const tradingSymbols = chosenPositions();
      if (!tradingSymbols) return pause.end();
      const logContext = { ...context, screen: 'Positions Selected', selectedPositions: tradingSymbols };
      return selected[isExit ? 'exit' : 'add'].mutate({ ...order, tradingSymbols, logContext });
    }
    const size = isExit && { exitQty: quantity, exitPercentage: percentage };
    const bulk = { ...order, actionFilter, logContext: { ...context, screen: 'Positions', ...size } };
    if (!isExit) return addAll(bulk);
    const exit = exitAll(bulk);
    if (percentage !== 100) return;
    if (leavesNothing()) void followBookExit(exit);
    else raiseExitFlag();
  };
  return (
    <>
      <Select
        size="small"
        value={percentage}
        onChange={({ target }) => choosePercentage(target.value)}
        inputProps={{ 'aria-label': 'Share of each position' }}
      >
        {percentages.map((share) => (
          <MenuItem key={share} value={share} dense>
            {share}%
          </MenuItem>
        ))}
        <MenuItem value="custom" dense>
          Custom
        </MenuItem>
      </Select>
      {!isPercentage && (
        <QuantityField
          name="Custom quantity"
          placeholder="Custom"
          value={customQuantity}
          lotSize={1}
          onEdit={handleBulkCustomQtyChange}
          sx={{ width: 80 }}
        />
      )}
      {(['Exit', 'Add'] as const).map((action) => (
        <Tooltip key={action} title={`${action} Filtered Positions`}>
          <span>
            <Button
              size="small"
              variant="outlined"
              color={action === 'Exit' ? 'error' : 'success'}
              disabled={pauses[action].isPaused || isExitTriggred}
              onClick={() => trade(action)}
              sx={steadyButton(60)}
            >
              {action}
              {hasSelection && ' Selected'}
            </Button>
          </span>
        </Tooltip>
      ))}
    </>
  );
};
