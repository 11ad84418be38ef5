import Link from '@mui/material/Link';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { enqueueSnackbar } from 'notistack';
import { useEffect, useState } from 'react';
import { useLocation } from 'react-router';
import { useXtsSubscribeLimit } from '../../../marketdata/page';
import { deployment } from '../../../model';
import { inDesktop } from '../../../shell/bridge/page';
import { FooterContainer, FooterContent } from '../../../ui/page';
import { packageJson } from '../../packageJson';
import { DownloadBox } from './DownloadBox';
import { SupportDialog } from './SupportDialog';

const policyLinks = () => {
  const { termsAddress, privacyAddress, refundPolicyAddress } = deployment().app;
  return Object.entries({
    Terms: termsAddress,
    Privacy: privacyAddress,
    'Refund Policy': refundPolicyAddress,
  });
};

export const Footer = () => {
  const { pathname } = useLocation();
  const { data: limit } = useXtsSubscribeLimit();
  const [isSupportOpen, setIsSupportOpen] = useState(false);

  useEffect(() => {
    if (!limit?.notify) return;
    setIsSupportOpen(true);
    enqueueSnackbar('You have reached your XTS Subscribe Limit, Please Contact Support', {
      variant: 'error',
    });
  }, [limit]);

  return (
    <>
      {/* On the dashboard, the community button takes the left end of the footer. */}
      <FooterContainer sx={{ pl: pathname === '/dashboard' ? 7 : 2 }}>
        <FooterContent>
          <Typography variant="caption">Version {packageJson.version}</Typography>
          <Stack direction="row" sx={{ gap: 2 }}>
            {policyLinks().map(
              ([name, address]) =>
                address && (
                  <Link
                    key={name}
                    variant="caption"
                    href={address}
                    target="_blank"
                    rel="noopener"
                    underline="hover"
                    sx={{ '&::before': { display: 'none' } }}
                  >
                    {name}
                  </Link>
                ),
            )}
          </Stack>
        </FooterContent>
      </FooterContainer>
      {!inDesktop() && pathname.includes('login') && <DownloadBox />}
      <SupportDialog open={isSupportOpen} setOpen={setIsSupportOpen} />
    </>
  );
};
