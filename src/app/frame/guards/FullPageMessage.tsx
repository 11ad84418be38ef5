import CssBaseline from '@mui/material/CssBaseline';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import { ThemeProviderWithContext } from '../../../ui/page';

interface FullPageMessageProps {
  mark: ReactNode;
  title: string;
  text: string;
  /** The buttons. */
  children?: ReactNode;
}

/** Stands in place of the whole page, its providers included. */
export const FullPageMessage = ({ mark, title, text, children }: FullPageMessageProps) => (
  <ThemeProviderWithContext>
    <CssBaseline />
    <Stack
      role="alert"
      sx={{ minHeight: '100vh', alignItems: 'center', justifyContent: 'center', gap: 2, p: 3 }}
    >
      <Typography aria-hidden sx={{ fontSize: 48, lineHeight: 1.2 }}>
        {mark}
      </Typography>
      <Typography component="h1" variant="h5">
        {title}
      </Typography>
      <Typography sx={{ maxWidth: 440, textAlign: 'center', color: 'text.secondary' }}>{text}</Typography>
      <Stack direction="row" sx={{ gap: 1, mt: 1 }}>
        {children}
      </Stack>
    </Stack>
  </ThemeProviderWithContext>
);
