import Card from '@mui/material/Card';
import Typography from '@mui/material/Typography';
import { SupportContact } from '../../../ui/page';

export const ContactSupport = () => (
  <Card sx={{ maxWidth: 480, m: 'auto', mt: 4 }}>
    <Typography component="h2" variant="h6" sx={{ textAlign: 'center' }}>
      Need Help?
    </Typography>
    <SupportContact />
  </Card>
);
