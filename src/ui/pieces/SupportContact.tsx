import SupportAgent from '@mui/icons-material/SupportAgent';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { deployment } from '../../model';

/** How to reach support: by telephone or e-mail, as far as this installation names them. */
export const SupportContact = () => {
  const { supportPhone, supportEmail } = deployment().app;
  return (
    <Stack sx={{ alignItems: 'center', gap: 2 }}>
      <SupportAgent aria-hidden sx={{ fontSize: 60, color: 'text.secondary' }} />
      <Typography sx={{ textAlign: 'center' }}>
        If you're facing any issues, our support team is here to assist you.
        {(supportPhone || supportEmail) && 'You can reach us at '}
        {supportPhone && <b>{supportPhone}</b>}
        {supportPhone && supportEmail && ' or email us at '}
        {supportEmail && <b>{supportEmail}</b>}
        {(supportPhone || supportEmail) && '.'}
      </Typography>
      {supportEmail && (
        <Button variant="outlined" fullWidth href={`mailto:${supportEmail}`}>
          Write a Mail
        </Button>
      )}
    </Stack>
  );
};
