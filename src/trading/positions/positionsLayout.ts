import { alpha, type SxProps, styled, type Theme } from '@mui/material/styles';
import { brand, derivativeFont, green, orange, red } from '../../ui/page';

/** A button of the order cells. It is pale until the pointer is on it, because sixty rows have nearly a thousand. */
const orderButton = (colour: string) => ({
  color: colour,
  backgroundColor: alpha(colour, 0.1),
  '&:hover:not(:disabled)': { color: '#fff', backgroundColor: colour },
});

/** The area around a positions grid. One rule styles all cells: a style for each would slow down every row. */
export const PositionsArea = styled('div')(({ theme }) => {
  const { mode, divider } = theme.palette;
  return {
    '& .ag-header-cell.number .ag-header-cell-label': { justifyContent: 'flex-end', textAlign: 'right' },
    '& .ag-header-cell.centred .ag-header-cell-label': { justifyContent: 'center' },
    '& .ag-sort-order': { display: 'none' },
    // The grid's own focus mark goes by row number, and may stand on another row than the focus.
    '& .ag-cell:focus-within': { outline: `1px solid ${brand[500]}`, outlineOffset: -1 },
    '& .ag-cell.number': { textAlign: 'right' },
    '& .ag-cell.strong': { fontWeight: 700 },
    '& .divided': { borderLeft: `1px solid ${divider}` },
    '& .controls': { display: 'flex', alignItems: 'center', gap: 2, paddingInline: 5, lineHeight: 1.4 },
    '& .controls .price': { flex: '1 0 58px', textAlign: 'right', fontWeight: 500, paddingRight: 2 },
    '& .controls > button': {
      height: 24,
      flex: '0 1 31px',
      padding: '0 3px',
      border: 0,
      borderRadius: 4,
      font: 'inherit',
      fontSize: 12,
      fontWeight: 600,
      cursor: 'pointer',
    },
    '& .controls > .select': {
      flex: 'none',
      width: 64,
      border: `1px solid ${divider}`,
      color: 'inherit',
      backgroundColor: 'transparent',
      '&::after': { content: '"▾"', paddingLeft: 4 },
    },
    // The narrow columns show their whole names, on two lines where they must.
    '& .ag-header-cell': { paddingInline: 8, fontSize: 12, lineHeight: 1.2 },
    '& .ag-header-cell[col-id=derivativeType]': { paddingInline: 2, fontSize: 11, whiteSpace: 'nowrap' },
    '& .ag-cell:not(.controls)': { paddingInline: 7 },
    // The grid is as tall as its rows, also with few of them.
    '& .ag-grid-scrolling-rows': { minHeight: 38 },
    '& .controls button:disabled': { opacity: 0.35, cursor: 'default' },
    '& .Exit': orderButton(red.E1(mode)),
    '& .Add': orderButton(green.E1(mode)),
    '& .Away': orderButton(brand[mode === 'dark' ? 300 : 500]),
    '& .Close': orderButton(orange[mode === 'dark' ? 400 : 700]),
    '& .To': orderButton(theme.palette.text.secondary),
    '&[data-coloured=true]': {
      '& .ag-row.CE': { color: derivativeFont.CE(mode) },
      '& .ag-row.PE': { color: derivativeFont.PE(mode) },
      // A line between calls and puts.
      '& .ag-row.CE:has(+ .PE), & .ag-row.PE:has(+ .CE)': { borderBottom: `2px solid ${divider}` },
    },
  };
});

/** The head of a positions panel: as low as its content lets it be, open or not. */
export const accordionStyle: SxProps<Theme> = {
  minHeight: 38,
  px: 1,
  '&.Mui-expanded': { minHeight: 38 },
  '& .MuiAccordionSummary-content, & .MuiAccordionSummary-content.Mui-expanded': {
    width: '100%',
    minHeight: 32,
    margin: '2px',
    alignItems: 'center',
  },
};
