import Close from '@mui/icons-material/Close';
import Phone from '@mui/icons-material/Phone';
import SupportAgent from '@mui/icons-material/SupportAgent';
import Telegram from '@mui/icons-material/Telegram';
import WhatsApp from '@mui/icons-material/WhatsApp';
import SpeedDial from '@mui/material/SpeedDial';
import SpeedDialAction from '@mui/material/SpeedDialAction';
import SpeedDialIcon from '@mui/material/SpeedDialIcon';
import { type ReactNode, useState } from 'react';
import { deployment } from '../../../model';
import { SupportDialog } from './SupportDialog';

interface Action {
  name: string;
  icon: ReactNode;
  run: () => void;
}

const openPage = (name: string, icon: ReactNode, address: string | undefined): Action[] =>
  address ? [{ name, icon, run: () => void window.open(address, '_blank', 'noopener') }] : [];

export const FloatingCommunityButton = () => {
  const [isOpen, setIsOpen] = useState(false);
  const [isSupportOpen, setIsSupportOpen] = useState(false);
  /**
   * Whether a click keeps the menu open, until the next one or until the focus goes elsewhere. The pointer and the
   * focus open the menu on their way to a click, which must not close it.
   */
  const [isKept, setIsKept] = useState(false);
  const { whatsAppCommunityAddress, telegramChannelAddress } = deployment().app;
  const actions: Action[] = [
    ...openPage('WhatsApp', <WhatsApp />, whatsAppCommunityAddress),
    ...openPage('Telegram', <Telegram />, telegramChannelAddress),
    { name: 'Support', icon: <Phone />, run: () => setIsSupportOpen(true) },
  ];
  return (
    <>
      <SpeedDial
        ariaLabel="Community and Support Links"
        icon={<SpeedDialIcon icon={<SupportAgent />} openIcon={<Close />} />}
        open={isOpen}
        onOpen={(_, reason) => {
          setIsKept(reason === 'toggle');
          setIsOpen(true);
        }}
        onClose={(_, reason) => {
          if (reason === 'toggle' && !isKept) setIsKept(true);
          else if (reason !== 'mouseLeave' || !isKept) setIsOpen(false);
        }}
        direction="right"
        // The whole button stays within the footer, because the check boxes of the positions lie above it.
        sx={{
          position: 'fixed',
          bottom: 1,
          left: 5,
          zIndex: 'tooltip',
          '& .MuiFab-root': { width: 30, height: 30, minHeight: 30, my: 0 },
          '& .MuiSvgIcon-root': { fontSize: 18 },
        }}
      >
        {actions.map(({ name, icon, run }) => (
          <SpeedDialAction
            key={name}
            icon={icon}
            onClick={() => {
              setIsOpen(false);
              run();
            }}
            slotProps={{ tooltip: { title: name, placement: 'top' } }}
          />
        ))}
      </SpeedDial>
      <SupportDialog open={isSupportOpen} setOpen={setIsSupportOpen} />
    </>
  );
};
