import Alert from '@mui/material/Alert';
import Button from '@mui/material/Button';
import Dialog from '@mui/material/Dialog';
import DialogActions from '@mui/material/DialogActions';
import DialogContent from '@mui/material/DialogContent';
import DialogTitle from '@mui/material/DialogTitle';
import { type SubmitEvent, useId } from 'react';
import { CodeInput } from './CodeInput';

/** Servers whose code the user's authenticator makes; the others send one. */
export const totpServers = ['AngleOne', 'XTS-NirmalBang'];
export const TOTP_LENGTH = 6;

interface OtpDialogProps {
  open: boolean;
  otp: string;
  /** Why the last code was of no use; empty before one is sent. */
  refusal: string;
  brokerServer: string;
  onChangeOtp: (otp: string) => void;
  onClose: () => void;
  onSubmit: () => void;
  loading: boolean;
}

/** Asks for the one-time code that a broker wants at a login. Closes by its buttons alone. */
export const OtpDialog = ({
  open,
  otp,
  refusal,
  brokerServer,
  onChangeOtp,
  onClose,
  onSubmit,
  loading,
}: OtpDialogProps) => {
  const titleId = useId();
  const isTotp = totpServers.includes(brokerServer);
  const title = `Enter ${isTotp ? 'T' : ''}OTP for ${brokerServer}`;
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    if (!loading) onSubmit();
  };
  const cancel = () => {
    onClose();
    onChangeOtp('');
  };
  return (
    <Dialog open={open} maxWidth="xs" fullWidth aria-labelledby={titleId}>
      <form onSubmit={submit}>
        <DialogTitle id={titleId}>{title}</DialogTitle>
        <DialogContent>
          <CodeInput label={title} value={otp} onChange={onChangeOtp} length={isTotp ? TOTP_LENGTH : 4} />
          {refusal && (
            <Alert severity="error" sx={{ mt: 2 }}>
              {refusal}
            </Alert>
          )}
        </DialogContent>
        <DialogActions>
          <Button onClick={cancel}>Cancel</Button>
          <Button type="submit" variant="contained" loading={loading}>
            Submit
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
};
