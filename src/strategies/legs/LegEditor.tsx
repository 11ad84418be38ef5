import Add from '@mui/icons-material/Add';
import Timeline from '@mui/icons-material/Timeline';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import { formatIsoExpiryDate } from '../../model';
import { readable } from '../../ui/page';
import { CustomOrderLegRow } from './CustomOrderLegRow';
import { defaultLeg, updateCustomOrderLeg } from './legs';
import { type LegList, useOpenPayoff, usePlaceLegs } from './useLegActions';

interface LegEditorProps extends LegList {
  netPremium: ReactNode;
  /** The legs have just changed under the trader's hand, and may not be placed yet. */
  isOnHold?: boolean;
}

/** The row of buttons stays in sight, down to the edge of the panel, while the legs scroll beneath it. */
const buttonRow = {
  position: 'sticky',
  bottom: -8,
  zIndex: 1,
  flexWrap: 'wrap',
  alignItems: 'center',
  gap: 1,
  my: -0.5,
  py: 0.5,
  bgcolor: 'inherit',
  '& button': { height: 28 },
};

/** The rows of the legs, and what can be done with them. */
export const LegEditor = ({ netPremium, isOnHold = false, ...list }: LegEditorProps) => {
  const { legs, setLegs, contract, screen } = list;
  const { placeOrders, isPlacing } = usePlaceLegs(list);
  const openPayoff = useOpenPayoff(list);
  /** A ready-made strategy trades the earliest expiry, which may end today, whatever the header shows. */
  const isOtherExpiry = screen === 'prebuilt' && legs[0] && legs[0].expiry !== contract.expiry;
  const hasOneExpiry = new Set(legs.map(({ expiry }) => expiry)).size === 1;

  return (
    <>
      <Stack
        sx={{
          gap: screen === 'custom' ? 1.5 : 0.75,
          pt: 1,
          pb: 0.5,
          px: 0.5,
          mx: -0.5,
          overflowX: 'auto',
          // The Tab key must not leave a field under the buttons.
          '& :is(button, input, [role=combobox])': { scrollMarginBottom: 40 },
        }}
      >
        {legs.map((leg, place) => (
          <CustomOrderLegRow
            // biome-ignore lint/suspicious/noArrayIndexKey: an open menu stays open when the legs follow the ATM strike
            key={place}
            leg={leg}
            place={place}
            contract={contract}
            screen={screen}
            onEdit={(change) => setLegs(legs.with(place, updateCustomOrderLeg(leg, change)))}
            onRemove={legs.length > 1 ? () => setLegs(legs.toSpliced(place, 1)) : undefined}
          />
        ))}
      </Stack>
      <Stack direction="row" sx={buttonRow}>
        <Button
          size="small"
          variant="outlined"
          startIcon={<Add />}
          onClick={() => setLegs([...legs, defaultLeg(contract.expiry)])}
        >
          Add Leg
        </Button>
        <Button
          size="small"
          variant="contained"
          color="secondary"
          disabled={isOnHold}
          loading={isPlacing}
          loadingIndicator={<CircularProgress aria-label="Please wait" color="inherit" size={16} />}
          // The second click of a double click is no second order: a fast broker has answered the first by then.
          onClick={(event) => event.detail < 2 && placeOrders()}
        >
          Place Order
        </Button>
        {isOtherExpiry && (
          <Typography
            variant="body2"
            sx={({ palette }) => ({ fontWeight: 600, color: readable.warning(palette.mode) })}
          >
            Expiry {formatIsoExpiryDate(legs[0]!.expiry)}, not {formatIsoExpiryDate(contract.expiry)}
          </Typography>
        )}
        {hasOneExpiry && (
          <Button size="small" variant="outlined" startIcon={<Timeline />} onClick={openPayoff}>
            PayOff
          </Button>
        )}
        <Box sx={{ ml: 'auto' }}>{netPremium}</Box>
      </Stack>
    </>
  );
};
