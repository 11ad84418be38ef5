import { alpha, styled } from '@mui/material/styles';
import { brand, gray, green, red } from '../../ui/page';
import type { ChainKind } from './singleLegOrders';

export const ROW_HEIGHT = 29;

/** Column widths. Each fits its widest content, so that no price can move a column, and takes a share of the rest. */
const columns: Record<ChainKind | 'oi' | 'end', string> = {
  oi: '42px',
  Straddle: 'minmax(132px, 3fr) minmax(118px, 2fr) minmax(132px, 3fr)',
  Strangle: 'minmax(132px, 3fr) minmax(80px, 2fr) minmax(70px, 1fr) minmax(80px, 2fr) minmax(132px, 3fr)',
  end: 'minmax(62px, 2fr) minmax(70px, 2fr)',
};

const templateOf = (kind: ChainKind, hasOi: boolean): string =>
  (hasOi ? [columns.oi, columns[kind], columns.oi, columns.end] : [columns[kind], columns.end]).join(' ');

/** Narrower columns for the widest chain, strangles with open interest, where its usual ones do not fit. */
const closeRanks = {
  '@container (width < 710px)': {
    '& table': { fontSize: 12 },
    '& thead tr, & tbody tr': {
      gridTemplateColumns: '40px minmax(116px, 1fr) 70px 54px 70px minmax(116px, 1fr) 40px 58px 62px',
    },
    '& thead tr': { fontSize: 11 },
    '& th.call, & th.put': { padding: 0 },
    '& .price, & .total': { width: 56 },
    '& .oi': { width: 40 },
    '& .held': { width: 27 },
    '& .buy, & .sell': { minWidth: 22, fontSize: 11 },
  },
};

/** The buttons are pale, so that the prices are read first. In the row under the pointer they are solid. */
const orderButton = (side: 'buy' | 'sell', colour: string) => ({
  [`& .${side}`]: { color: colour, backgroundColor: alpha(colour, 0.12) },
  [`& tr:hover .${side}`]: { color: '#fff', backgroundColor: colour },
});

interface ChainAreaProps {
  kind: ChainKind;
  hasOi: boolean;
  /** Whether a key press would trade in this table. */
  isActive: boolean;
}

/**
 * The area in which the rows of a chain scroll below a fixed head. All styles of the rows stand here, because a styled
 * component for each cell would slow down every row. Each row is a box of a fixed size, so that the browser does not
 * measure the table again at every price.
 */
export const ChainArea = styled('div', {
  shouldForwardProp: (name) => !['kind', 'hasOi', 'isActive'].includes(String(name)),
})<ChainAreaProps>(({ theme, kind, hasOi, isActive }) => {
  const { mode, text, divider } = theme.palette;
  const isDark = mode === 'dark';
  const accent = brand[isDark ? 300 : 500];
  return {
    height: 323,
    overflow: 'auto',
    containerType: 'inline-size',
    overscrollBehavior: 'contain',
    // `StraddleTable` itself corrects the scroll position when rows come or go above.
    overflowAnchor: 'none',
    scrollPaddingTop: 30,
    border: '1px solid transparent',
    borderTopColor: divider,
    ...(isActive && { borderColor: accent }),

    '& table': {
      display: 'block',
      width: 'fit-content',
      minWidth: '100%',
      fontSize: 13,
      whiteSpace: 'nowrap',
    },
    '& thead, & tbody': { display: 'block' },
    '& tr': {
      display: 'grid',
      gridTemplateColumns: templateOf(kind, hasOi),
      height: ROW_HEIGHT,
      // The coloured line of the ATM row takes the place of this one, and so moves nothing.
      borderTop: '1px solid transparent',
      borderBottom: `1px solid ${alpha(gray[500], isDark ? 0.25 : 0.15)}`,
      backgroundColor: isDark ? gray[800] : '#fff',
    },
    '& tbody tr': { contain: 'strict' },
    // Until the ATM strike is known, the rows stand for strikes that nobody lists.
    '& tbody[aria-busy=true]': { opacity: 0.35, pointerEvents: 'none' },
    '& tbody[aria-busy=true] .strike': { visibility: 'hidden' },
    '& .waiting': { position: 'sticky', top: 160, left: 0, zIndex: 1, height: 0, textAlign: 'center' },
    '& .waiting span': {
      padding: '8px 16px',
      border: `1px solid ${divider}`,
      borderRadius: 4,
      fontSize: 13,
      backgroundColor: isDark ? gray[800] : '#fff',
    },
    '& th, & td': {
      display: 'flex',
      alignItems: 'center',
      justifyContent: 'center',
      gap: 2,
      padding: '0 2px',
    },
    // Where the table is too wide, its last column, which trades both legs, stays in reach.
    '& th:last-child, & td:last-child': {
      position: 'sticky',
      right: 0,
      borderLeft: `1px solid ${divider}`,
      backgroundColor: 'inherit',
    },

    '& thead': { position: 'sticky', top: 0, zIndex: 1 },
    '& thead tr': {
      height: 30,
      fontSize: 12,
      color: text.secondary,
      borderColor: divider,
      backgroundColor: isDark ? gray[700] : gray[50],
    },
    '& th': { fontWeight: 600 },
    // These heads stand above the prices, which are not in the middle of their column.
    '& th.call': { paddingLeft: 'calc(100% - 132px)' },
    '& th.put': { paddingRight: 'calc(100% - 132px)' },

    '& tbody tr:hover': { backgroundColor: isDark ? gray[700] : gray[50] },
    '& tbody tr[aria-current]': {
      borderColor: accent,
      backgroundColor: isDark ? 'hsl(210, 55%, 16%)' : brand[50],
    },
    '& .strike': { padding: '1px 4px', borderRadius: 4, fontWeight: 600 },
    '& tr[aria-current] .strike': { color: isDark ? gray[900] : '#fff', backgroundColor: accent },

    // Calls and puts lie close to their strike, however wide the window is.
    '& [data-cell]': { cursor: 'pointer' },
    '& [data-cell$=CE]': { justifyContent: 'flex-end' },
    '& [data-cell$=PE]': { justifyContent: 'flex-start' },
    '& td[aria-current]': {
      outline: `2px solid ${accent}`,
      outlineOffset: -2,
      backgroundColor: isDark ? 'hsl(210, 70%, 24%)' : brand[100],
    },
    '& td > *': { flexShrink: 0 },
    '& .price': { width: 60, paddingRight: 2, textAlign: 'right', fontWeight: 600 },
    '& .total': { width: 60 },
    '& [data-missing="1"]': { paddingRight: '1ch' },
    // The width of two digits and the point.
    '& [data-missing="2"]': { paddingRight: 'calc(2ch + 0.28em)' },
    '& .oi': { width: 42, textAlign: 'center' },
    '& .held': { width: 30, textAlign: 'right' },
    '& .held:last-child': { textAlign: 'left' },

    '& .buy, & .sell': {
      height: 24,
      minWidth: 28,
      padding: '0 2px',
      border: 0,
      borderRadius: 4,
      font: 'inherit',
      fontSize: 12,
      fontWeight: 700,
      cursor: 'pointer',
    },
    ...orderButton('buy', green.E1(mode)),
    ...orderButton('sell', red.E1(mode)),
    '& .buy:hover, & .sell:hover': { filter: 'brightness(0.85)' },
    '& .buy:active, & .sell:active': { filter: 'brightness(0.7)' },

    // Only in windows this wide does every column have room to spare.
    [theme.breakpoints.up(1800)]: {
      '& td': { gap: 4 },
      '& .buy, & .sell': { minWidth: 32 },
    },
    ...(kind === 'Strangle' && hasOi && closeRanks),
  };
});
