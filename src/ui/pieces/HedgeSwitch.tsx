import Switch from '@mui/material/Switch';
import { styled } from '@mui/material/styles';
import { brand, gray } from '../theme/colours';

const mark = (path: string) =>
  `url('data:image/svg+xml;utf8,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="12" height="12" viewBox="0 0 24 24" fill="none" stroke="#fff" stroke-width="4" stroke-linecap="round" stroke-linejoin="round">${path}</svg>`,
  )}')`;

/** The on/off switch: its thumb uncovers a tick when on and a dash when off. */
export const HedgeSwitch = styled(Switch)({
  width: 40,
  height: 22,
  padding: 0,
  '& .MuiSwitch-switchBase': {
    padding: 3,
    '&.Mui-checked': {
      color: '#fff',
      transform: 'translateX(18px)',
      '& + .MuiSwitch-track': { opacity: 1, backgroundColor: brand[500] },
    },
    '&.Mui-disabled + .MuiSwitch-track': { opacity: 0.5 },
  },
  '& .MuiSwitch-thumb': { width: 16, height: 16, boxShadow: 'none', backgroundColor: '#fff' },
  '& .MuiSwitch-track': {
    opacity: 1,
    borderRadius: 11,
    backgroundColor: gray[500],
    backgroundImage: `${mark('<path d="m4 13 5 5L20 7"/>')}, ${mark('<path d="M5 12h14"/>')}`,
    backgroundPosition: '5px center, calc(100% - 5px) center',
    backgroundRepeat: 'no-repeat',
  },
});
