import Close from '@mui/icons-material/Close';
import InfoOutlined from '@mui/icons-material/InfoOutlined';
import Box from '@mui/material/Box';
import Dialog from '@mui/material/Dialog';
import DialogTitle from '@mui/material/DialogTitle';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import { useState } from 'react';
import { deployment } from '../../model';
import { inDesktop } from '../../shell/bridge/page';

const TITLE = 'Auto Delta Tutorial';

export const Tutorial = () => {
  const [isOpen, setIsOpen] = useState(false);
  const address = deployment().app.autoDeltaTutorialAddress;
  if (!address) return null;
  // A window that has the bridge loads no foreign page, so the user's own browser plays the tutorial.
  const watch = () => (inDesktop() ? window.open(address, '_blank', 'noopener') : setIsOpen(true));
  return (
    <>
      <Tooltip title="Watch Tutorial">
        <IconButton edge="end" onClick={watch} sx={{ ml: 'auto', mr: 0 }}>
          <InfoOutlined fontSize="small" />
        </IconButton>
      </Tooltip>
      <Dialog open={isOpen} onClose={() => setIsOpen(false)} fullWidth maxWidth="md">
        <DialogTitle sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between' }}>
          {TITLE}
          <IconButton edge="end" aria-label="Close" onClick={() => setIsOpen(false)}>
            <Close />
          </IconButton>
        </DialogTitle>
        <Box
          component="iframe"
          title={TITLE}
          src={address}
          sandbox="allow-scripts allow-same-origin allow-presentation"
          allowFullScreen
          sx={{ width: '100%', aspectRatio: '16 / 9', border: 0 }}
        />
      </Dialog>
    </>
  );
};
