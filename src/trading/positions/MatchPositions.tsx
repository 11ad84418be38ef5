import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import { useMatchPositions } from '../../execution/page';
import { useOrderStoreContext } from '../../model/page';
import { useIsExitTriggred } from '../../rules/page';
import { QuantityField } from '../quantity/QuantityField';
import { useQuantityLimit } from '../quantity/useQuantityLimit';
import { steadyButton } from '../steadyButton';
import { useBulkPause } from './useBulkPause';

/** Brings the ticked positions, or all that the filters leave, to one quantity. */
export const MatchPositions = ({ selectedPositions }: { selectedPositions: string[] }) => {
  const { instrumentFilters, expiryFilters } = useOrderStoreContext();
  const { data: isExitTriggred = false } = useIsExitTriggred();
  const { mutate: match } = useMatchPositions();
  const isAllowed = useQuantityLimit();
  const pause = useBulkPause('Match', selectedPositions.length > 0);
  const [quantity, setQuantity] = useState('');

  const handleMatchClick = () => {
    const targetQty = Number(quantity);
    // The limit waits for the press: a refused last digit would leave a quantity that closes most of each position.
    if (!isAllowed(targetQty, 0) || !pause.begin()) return;
    if (targetQty <= 0) {
      enqueueSnackbar('Enter valid Qty to Match!', { variant: 'error' });
      return;
    }
    const tradingSymbols = selectedPositions;
    const logContext = {
      screen: 'Match Positions',
      filter: instrumentFilters,
      expiryFilters,
      exitQty: targetQty,
      tradingSymbols,
    };
    match({ targetQty, tradingSymbols, logContext });
  };
  return (
    // A line sets this quantity apart from the buttons before it, because "Add" does not read it.
    <Box sx={{ display: 'flex', gap: 0.5, ml: 0.75, pl: 1.25, borderLeft: 1, borderColor: 'divider' }}>
      <QuantityField
        name="Quantity to match"
        placeholder="Qty"
        value={quantity}
        lotSize={1}
        onEdit={setQuantity}
        sx={{ width: 70 }}
      />
      <Button
        size="small"
        variant="outlined"
        disabled={pause.isPaused || isExitTriggred}
        onClick={handleMatchClick}
        sx={steadyButton(60)}
      >
        {selectedPositions.length > 0 && 'Selected '}Match
      </Button>
    </Box>
  );
};
