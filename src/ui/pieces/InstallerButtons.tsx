import Apple from '@mui/icons-material/Apple';
import Microsoft from '@mui/icons-material/Microsoft';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import type { ReactNode } from 'react';
import { deployment } from '../../model';

/** Buttons side by side, on small windows one below the other and as wide as the window. */
export const ButtonRow = ({ children }: { children: ReactNode }) => (
  <Stack sx={{ flexDirection: { xs: 'column', sm: 'row' }, width: { xs: '100%', sm: 'auto' }, gap: 1 }}>
    {children}
  </Stack>
);

interface InstallerButtonsProps {
  windows: string;
  macOS: string;
}

/** One installer serves both systems. */
export const InstallerButtons = ({ windows, macOS }: InstallerButtonsProps) => {
  const { installerAddress } = deployment().app;
  return (
    installerAddress && (
      <ButtonRow>
        <Button variant="contained" href={installerAddress} startIcon={<Microsoft />}>
          {windows}
        </Button>
        <Button variant="outlined" href={installerAddress} startIcon={<Apple />}>
          {macOS}
        </Button>
      </ButtonRow>
    )
  );
};
