import type { Theme } from '@mui/material/styles';
import { readable } from '../../ui/page';

/** Signing out stands in red wherever it is offered. */
export const logoutColours = ({ palette: { mode } }: Theme) => ({
  color: readable.error(mode),
  '&:hover': { color: mode === 'dark' ? 'lightcoral' : 'darkred' },
});
