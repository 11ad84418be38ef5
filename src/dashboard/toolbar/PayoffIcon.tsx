import ShowChart from '@mui/icons-material/ShowChart';
import { useTheme } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { quoteKey } from '../../marketdata';
import { useInstrumentStoreContext, usePositionStories } from '../../model/page';
import { forEachIndex, payoffLegs } from '../../rules/page';
import { ipcBridge } from '../../shell/bridge/page';
import { ToolbarButton } from './ToolbarButton';

/** Opens the payoff of the primary account's open positions: in a window, or in a plain browser in a dialog. */
export const PayoffIcon = ({ setOpen }: { setOpen: (isOpen: boolean) => void }) => {
  const cache = useQueryClient();
  const { palette } = useTheme();
  const { primaryBroker, thirdPartyBroker, instrumentName } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  const positions = payoffLegs(story?.data ?? []);

  const open = () => {
    const desktop = ipcBridge();
    if (!desktop) return setOpen(true);
    desktop.send('open-window-b', {
      theme: palette.mode,
      positions,
      instrument: positions[0]?.instrumentName ?? instrumentName,
      instrumentQuotes: forEachIndex(thirdPartyBroker, (id) => cache.getQueryData(quoteKey(id)) ?? 0),
    });
  };
  return (
    <ToolbarButton title="Payoff Graph" disabled={positions.length === 0} onClick={open}>
      <ShowChart />
    </ToolbarButton>
  );
};
