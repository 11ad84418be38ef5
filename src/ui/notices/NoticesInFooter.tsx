import GlobalStyles from '@mui/material/GlobalStyles';
import { FOOTER_HEIGHT } from '../pieces/layout';

const LINE_HEIGHT = 14;

/** Keeps the notices of a trading screen in its footer, side by side, each cut to the room that it has there. */
export const NoticesInFooter = () => (
  <GlobalStyles
    styles={({ zIndex }) => ({
      // A popover may hold an order and hang down to the footer, so it lies above the notices.
      '.MuiPopover-root.MuiPopover-root': { zIndex: zIndex.snackbar + 1 },
      '.notistack-SnackbarContainer.notistack-SnackbarContainer': {
        inset: 'auto 8px 0 150px',
        maxWidth: 'none',
        height: FOOTER_HEIGHT,
        flexDirection: 'row',
        alignItems: 'center',
        gap: 4,
        '& div': { minWidth: 0 },
        // The notices get equal shares of the width, so that a short one stays whole beside long ones.
        '& > div': { flex: '1 1 0', maxWidth: 'max-content' },
        // A notice that slid in or out would cross the others.
        '& .notistack-Snackbar > div': { transform: 'none !important' },
        '& .notistack-CollapseWrapper': { padding: 0 },
        '& .notistack-MuiContent': { flexWrap: 'nowrap', height: FOOTER_HEIGHT - 1, paddingBlock: 0 },
        '& #notistack-snackbar': { padding: 0, lineHeight: `${LINE_HEIGHT}px` },
        '& .noticeText': { maxHeight: 2 * LINE_HEIGHT, WebkitLineClamp: 2 },
        '& .notistack-MuiContent > :last-child, & svg': { flex: 'none' },
      },
    })}
  />
);
