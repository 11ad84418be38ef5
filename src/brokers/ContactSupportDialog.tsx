import Close from '@mui/icons-material/Close';
import Dialog from '@mui/material/Dialog';
import DialogContent from '@mui/material/DialogContent';
import DialogTitle from '@mui/material/DialogTitle';
import IconButton from '@mui/material/IconButton';
import { useQueryClient } from '@tanstack/react-query';
import { useId } from 'react';
import { subscriptionNoticeEntry } from '../gateway';
import { subscriptionLimitKey } from '../marketdata';
import { setLocalStorageData } from '../model/page';
import { SupportContact } from '../ui/page';

interface ContactSupportDialogProps {
  open: boolean;
  setOpen: (open: boolean) => void;
}

/** Tells how to reach support. Once the user has closed it, no more notices tell of a scarce XTS subscription limit. */
export const ContactSupportDialog = ({ open, setOpen }: ContactSupportDialogProps) => {
  const cache = useQueryClient();
  const titleId = useId();
  const close = () => {
    setOpen(false);
    setLocalStorageData(subscriptionNoticeEntry, false);
    cache.removeQueries({ queryKey: subscriptionLimitKey, exact: true });
  };
  return (
    <Dialog
      open={open}
      onClose={(_, reason) => reason === 'backdropClick' && close()}
      fullWidth
      aria-labelledby={titleId}
      slotProps={{ paper: { sx: { maxWidth: 480 } } }}
    >
      <DialogTitle id={titleId} sx={{ display: 'flex', justifyContent: 'space-between' }}>
        Need Help?
        <IconButton aria-label="Close" edge="end" onClick={close}>
          <Close fontSize="small" />
        </IconButton>
      </DialogTitle>
      <DialogContent sx={{ pb: 2.5 }}>
        <SupportContact />
      </DialogContent>
    </Dialog>
  );
};
