import GlobalStyles from '@mui/material/GlobalStyles';
import { FOOTER_HEIGHT } from '../pieces/layout';

const LINE_HEIGHT = 14;

/** Keeps the notices of a screen that is traded on at its foot, side by side, each as short as its room. */
export const NoticesInFooter = () => (
  <GlobalStyles
    styles={({ zIndex }) => ({
      // It may hold an order and hang down to here.
      '.MuiPopover-root.MuiPopover-root': { zIndex: zIndex.snackbar + 1 },
      '.notistack-SnackbarContainer.notistack-SnackbarContainer': {
        inset: 'auto 8px 0 150px',
        maxWidth: 'none',
        height: FOOTER_HEIGHT,
        flexDirection: 'row',
        alignItems: 'center',
        gap: 4,
        '& div': { minWidth: 0 },
        // Equal shares, so that a short one stays whole beside long ones.
        '& > div': { flex: '1 1 0', maxWidth: 'max-content' },
        // One that slid in or out would cross the others.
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
