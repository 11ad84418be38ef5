import Button, { type ButtonProps } from '@mui/material/Button';
import Dialog, { type DialogProps } from '@mui/material/Dialog';
import DialogActions from '@mui/material/DialogActions';
import DialogContent from '@mui/material/DialogContent';
import DialogContentText from '@mui/material/DialogContentText';
import DialogTitle from '@mui/material/DialogTitle';
import Typography from '@mui/material/Typography';
import { type ReactNode, useId } from 'react';

interface CommonDialogProps {
  open: boolean;
  onClose: () => void;
  title: ReactNode;
  /** What the question is about, such as an account; stands under the title. */
  subject?: string;
  content: ReactNode;
  /** Without a label the button is absent. */
  cancelLabel?: string;
  confirmLabel?: string;
  /** Default: `onClose`. */
  onCancel?: () => void;
  onConfirm?: () => void;
  confirmColor?: ButtonProps['color'];
  cancelColor?: ButtonProps['color'];
  confirmVariant?: ButtonProps['variant'];
  isPending?: boolean;
  fullWidth?: boolean;
  maxWidth?: DialogProps['maxWidth'];
}

/** Asks the user to confirm something. */
export const CommonDialog = ({
  open,
  onClose,
  title,
  subject,
  content,
  cancelLabel = 'Cancel',
  confirmLabel = 'Confirm',
  onCancel = onClose,
  onConfirm,
  confirmColor = 'primary',
  cancelColor = 'primary',
  confirmVariant = 'contained',
  isPending = false,
  fullWidth = true,
  maxWidth = 'sm',
}: CommonDialogProps) => {
  const titleId = useId();
  return (
    <Dialog open={open} onClose={onClose} fullWidth={fullWidth} maxWidth={maxWidth} aria-labelledby={titleId}>
      <DialogTitle id={titleId}>{title}</DialogTitle>
      <DialogContent>
        {subject && (
          <Typography variant="subtitle2" component="p" sx={{ mb: 1.5, fontWeight: 600 }}>
            {subject}
          </Typography>
        )}
        {typeof content === 'string' ? <DialogContentText>{content}</DialogContentText> : content}
      </DialogContent>
      <DialogActions>
        {cancelLabel && (
          <Button color={cancelColor} onClick={onCancel}>
            {cancelLabel}
          </Button>
        )}
        {confirmLabel && (
          <Button
            variant={confirmVariant}
            color={confirmColor}
            loading={isPending}
            onClick={onConfirm}
            // Enter must not confirm what cannot be undone.
            autoFocus={confirmColor !== 'error'}
          >
            {confirmLabel}
          </Button>
        )}
      </DialogActions>
    </Dialog>
  );
};
