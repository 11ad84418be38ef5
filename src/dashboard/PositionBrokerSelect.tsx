import Launch from '@mui/icons-material/Launch';
import Box from '@mui/material/Box';
import MenuItem from '@mui/material/MenuItem';
import TextField from '@mui/material/TextField';
import { useBrokerCredential } from '../execution/page';
import { takesPart } from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { inDesktop } from '../shell/bridge/page';
import { green, red, selectMenuProps } from '../ui/page';
import { useSatelliteWindows } from './satelliteWindows';
import { ToolbarButton } from './toolbar/ToolbarButton';

/** Chooses the account whose positions, orders and trades are shown. On paper there is but one. */
export const PositionBrokerSelect = () => {
  const { data: accounts } = useBrokerCredential();
  const { primaryBroker, positionBroker, setPositionBroker } = useInstrumentStoreContext();
  const { openPositionWindow } = useSatelliteWindows();
  if (!accounts?.data.length || primaryBroker.isPaperTrade) return null;

  // An account that has just been exited is switched off, and still shown.
  const choices = accounts.data
    .filter((account) => takesPart(account) || account.id === positionBroker.id)
    .toSorted((one, other) => String(one.role ?? '').localeCompare(String(other.role ?? '')));
  const shown = choices.find(({ id }) => id === positionBroker.id);
  // The page no longer listens to an account that is off: what the trader closes there himself stays on the screen.
  const isOff = shown !== undefined && !takesPart(shown);
  return (
    <>
      <TextField
        select
        size="small"
        label={isOff ? 'Off, not updated' : 'Broker'}
        error={isOff}
        value={shown?.id ?? ''}
        onChange={({ target }) => {
          const chosen = choices.find(({ id }) => id === Number(target.value));
          if (chosen) setPositionBroker(chosen);
        }}
        slotProps={{ select: { MenuProps: selectMenuProps } }}
        sx={{ minWidth: 130 }}
      >
        {choices.map(({ id, tag, interactiveUserId, marketUserId, copyTradeStatus }) => (
          <MenuItem key={id} value={id}>
            <Box
              component="span"
              sx={({ palette }) => ({
                display: 'inline-block',
                width: 8,
                height: 8,
                mr: 1,
                borderRadius: '50%',
                backgroundColor: (takesPart({ copyTradeStatus }) ? green : red).E1(palette.mode),
              })}
            />
            {tag || interactiveUserId || marketUserId || '—'}
          </MenuItem>
        ))}
      </TextField>
      {inDesktop() && (
        <ToolbarButton title="Open Position for all brokers" onClick={openPositionWindow}>
          <Launch />
        </ToolbarButton>
      )}
    </>
  );
};
