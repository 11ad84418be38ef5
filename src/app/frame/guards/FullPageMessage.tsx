import CssBaseline from '@mui/material/CssBaseline';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { ThemeProviderWithContext } from '../../../ui/page';

interface FullPageMessageProps {
  mark: ReactNode;
  title: string;
  text: string;
  /** The buttons. */
  children?: ReactNode;
}

/** Keeps keys from the page beneath, where they would still trade. The browser's own keys go on working. */
const keepFromPage = (event: KeyboardEvent) => {
  event.stopPropagation();
  // Escape would close the message.
  if (event.key === 'Escape') event.preventDefault();
};

/**
 * Covers the whole page, with the menus and dialogs that are open or open meanwhile, and keeps mouse, focus and keys
 * from it. The page beneath goes on working.
 */
export const FullPageMessage = ({ mark, title, text, children }: FullPageMessageProps) => {
  const frame = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const dialog = frame.current!;
    dialog.showModal();
    // A key that was meant for the page must not press a button that has come up under it.
    dialog.focus();
    addEventListener('keydown', keepFromPage, true);
    return () => {
      removeEventListener('keydown', keepFromPage, true);
      // Gives the focus back.
      dialog.close();
    };
  }, []);

  return (
    <ThemeProviderWithContext>
      <CssBaseline />
      <Stack
        component="dialog"
        ref={frame}
        role="alertdialog"
        aria-label={title}
        tabIndex={-1}
        sx={{
          width: '100%',
          height: '100%',
          maxWidth: 'none',
          maxHeight: 'none',
          border: 0,
          outline: 0,
          bgcolor: 'background.default',
          color: 'text.primary',
          alignItems: 'center',
          justifyContent: 'center',
          gap: 2,
          p: 3,
        }}
      >
        <Typography aria-hidden sx={{ fontSize: 48, lineHeight: 1.2 }}>
          {mark}
        </Typography>
        <Typography component="h1" variant="h5">
          {title}
        </Typography>
        <Typography
          sx={{
            maxWidth: 480,
            textAlign: 'center',
            textWrap: 'balance',
            whiteSpace: 'pre-line',
            color: 'text.secondary',
          }}
        >
          {text}
        </Typography>
        <Stack direction="row" sx={{ gap: 1, mt: 1 }}>
          {children}
        </Stack>
      </Stack>
    </ThemeProviderWithContext>
  );
};
