import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { gray, WindowTheme } from '../../ui/page';

const NO_MESSAGE = 'An unexpected error occurred while rendering the positions.';

export class PositionWindowErrorBoundary extends Component<{ children: ReactNode }, { message?: string }> {
  override state: { message?: string } = {};

  static getDerivedStateFromError = (error: Error | undefined) => ({ message: error?.message || NO_MESSAGE });

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('PositionWindow render error caught by ErrorBoundary:', error, componentStack);
  }

  override render() {
    if (!this.state.message) return this.props.children;
    return (
      <WindowTheme mode="dark">
        <Stack
          role="alert"
          spacing={2}
          sx={{
            position: 'fixed',
            inset: 0,
            alignItems: 'center',
            justifyContent: 'center',
            bgcolor: gray[700],
            color: '#fff',
          }}
        >
          <Typography variant="h5" component="h1">
            Position Window Encountered an Error
          </Typography>
          <Typography sx={{ color: gray[300] }}>{this.state.message}</Typography>
          <Button variant="contained" onClick={() => location.reload()}>
            Refresh Window
          </Button>
        </Stack>
      </WindowTheme>
    );
  }
}
