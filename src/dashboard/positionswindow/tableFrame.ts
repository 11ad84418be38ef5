import { alpha, keyframes, styled } from '@mui/material/styles';
import { green, red } from '../../ui/page';

const opening = keyframes({ from: { opacity: 0, translate: '0 -6px' } });

/** Styles the accounts table and the positions in it from outside: their cells are plain elements, for speed. */
export const TableFrame = styled('div')(({ theme: { palette, typography, shape } }) => {
  const [profit, loss] = [green.E1(palette.mode), red.E1(palette.mode)];
  const line = `1px solid ${palette.divider}`;
  return {
    ...typography.body1,
    fontSize: 'clamp(12px, 0.8vw, 14px)',
    minHeight: 0,
    overflow: 'auto',
    border: line,
    borderRadius: shape.borderRadius,
    '& table': { width: '100%', tableLayout: 'fixed', borderSpacing: 0 },
    '& th, & td': {
      padding: '0 6px',
      textAlign: 'left',
      whiteSpace: 'nowrap',
      overflow: 'hidden',
      textOverflow: 'ellipsis',
    },
    '& th': { fontWeight: 600, color: palette.text.secondary },
    '& > table > thead th': {
      position: 'sticky',
      top: 0,
      zIndex: 1,
      height: 36,
      borderBottom: line,
      backgroundColor: palette.background.paper,
    },
    '& .account': {
      cursor: 'pointer',
      '& > td': { height: 38, borderBottom: line, fontWeight: 500 },
      '&:hover > td': { backgroundColor: palette.action.hover },
      '&.outOfLine': { backgroundColor: alpha(loss, 0.3) },
    },
    '& .account > td:first-of-type': { textOverflow: 'clip' },
    // If names were cut off, the rows of two accounts could look the same, each with its "Exit All".
    '& .name': {
      display: 'flex',
      alignItems: 'center',
      lineHeight: 1.2,
      whiteSpace: 'normal',
      overflowWrap: 'anywhere',
    },
    '& td.opened': { padding: 5, borderBottom: line },
    '& .positions': {
      ...typography.body2,
      display: 'grid',
      gridTemplateColumns: '1fr 1fr',
      alignItems: 'start',
      gap: 10,
      animation: `${opening} 150ms`,
      // What is scrolled out of sight is neither laid out nor painted.
      contentVisibility: 'auto',
      containIntrinsicHeight: 'auto 300px',
      '& th, & td': { height: 24, overflow: 'visible' },
      '& td:is(:nth-of-type(3), :nth-of-type(4))': { fontWeight: 700 },
      '& :is(th, td):nth-of-type(n + 5)': { textAlign: 'right' },
      '& .sold th': { backgroundColor: alpha(loss, 0.15) },
      '& .bought th': { backgroundColor: alpha(profit, 0.15) },
      '& .outOfLine': { backgroundColor: alpha(loss, 0.1) },
      '& .nothing': { textAlign: 'center', color: palette.text.secondary },
    },
  };
});
