import Switch from '@mui/material/Switch';
import { styled } from '@mui/material/styles';
import { brand, gray, orange } from '../theme/colours';

const icon = (colour: string, path: string) =>
  `url('data:image/svg+xml;utf8,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20" viewBox="0 0 24 24" fill="${colour}" stroke="${colour}" stroke-width="2" stroke-linecap="round">${path}</svg>`,
  )}')`;

const sun = icon(
  '#fff',
  '<circle cx="12" cy="12" r="4"/><path d="M12 2v2M12 20v2M2 12h2M20 12h2M5 5l1.4 1.4M17.6 17.6 19 19M5 19l1.4-1.4M17.6 6.4 19 5"/>',
);
const moon = icon('#fff', '<path stroke="none" d="M20 14.5A8.5 8.5 0 0 1 9.5 4 8.5 8.5 0 1 0 20 14.5z"/>');

/** The switch between the light theme (a sun) and the dark one (a moon). */
export const MaterialUISwitch = styled(Switch)({
  width: 62,
  height: 34,
  padding: 7,
  '& .MuiSwitch-switchBase': {
    margin: 1,
    padding: 0,
    transform: 'translateX(6px)',
    '&.Mui-checked': {
      transform: 'translateX(22px)',
      '& .MuiSwitch-thumb': { backgroundColor: brand[700], backgroundImage: moon },
      '& + .MuiSwitch-track': { opacity: 1, backgroundColor: gray[500] },
    },
  },
  '& .MuiSwitch-thumb': {
    width: 32,
    height: 32,
    boxShadow: 'none',
    background: `${orange[500]} ${sun} center no-repeat`,
  },
  '& .MuiSwitch-track': { opacity: 1, borderRadius: 10, backgroundColor: gray[400] },
});
