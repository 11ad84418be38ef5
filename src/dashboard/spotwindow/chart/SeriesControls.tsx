import Tune from '@mui/icons-material/Tune';
import Box from '@mui/material/Box';
import Checkbox from '@mui/material/Checkbox';
import Chip from '@mui/material/Chip';
import Divider from '@mui/material/Divider';
import FormControlLabel from '@mui/material/FormControlLabel';
import Paper from '@mui/material/Paper';
import Popover from '@mui/material/Popover';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { MouseEvent, ReactNode } from 'react';
import { ChartButton } from '../../../ui/charts/page';
import type { SeriesVisibility } from '../../records';
import { colourOf, type SeriesName } from './series';

const choices: { name: SeriesName; short: string; long: string; tooltip: string }[] = [
  { name: 'straddle', short: 'Straddle', long: 'ATM Straddle', tooltip: 'ATM Straddle Price' },
  { name: 'atmPercent', short: 'ATM %', long: 'ATM %', tooltip: 'ATM % (Straddle / Spot)' },
  { name: 'atmShift', short: 'Shift', long: 'ATM Strike Shift', tooltip: 'ATM Strike Shift' },
  { name: 'spot', short: 'Spot', long: 'Spot Price', tooltip: 'Spot Price' },
  { name: 'synthetic', short: 'Syn', long: 'Synthetic Future', tooltip: 'Synthetic Future Price' },
];

interface SeriesProps {
  visible: SeriesVisibility;
  onChange: (visible: SeriesVisibility) => void;
}

interface MenuOpener {
  onOpenMenu: (event: MouseEvent<HTMLElement>) => void;
}

const shownOf = (visible: SeriesVisibility) => choices.filter(({ name }) => visible[name]);

const Dot = ({ name }: { name: SeriesName }) => (
  <Box
    component="span"
    sx={{
      display: 'inline-block',
      width: 7,
      height: 7,
      mr: 0.5,
      borderRadius: '50%',
      bgcolor: ({ palette }) => colourOf(name, palette.mode),
    }}
  />
);

const AllCheckbox = ({ visible, onChange }: SeriesProps) => {
  const count = shownOf(visible).length;
  const areAllOn = count === choices.length;
  const toggle = () => {
    const on = !areAllOn;
    onChange({ straddle: on, atmPercent: on, atmShift: on, spot: on, synthetic: on });
  };
  return (
    <FormControlLabel
      label="All"
      control={<Checkbox checked={areAllOn} indeterminate={count > 0 && !areAllOn} onChange={toggle} />}
    />
  );
};

const SeriesCheckbox = ({
  name,
  visible,
  onChange,
  children,
}: SeriesProps & { name: SeriesName; children: ReactNode }) => (
  <FormControlLabel
    control={
      <Checkbox checked={visible[name]} onChange={() => onChange({ ...visible, [name]: !visible[name] })} />
    }
    label={
      <>
        <Dot name={name} />
        {children}
      </>
    }
  />
);

/** The small button that a narrow chart has in place of the bar. */
export const SeriesChip = ({ visible, onOpenMenu }: Pick<SeriesProps, 'visible'> & MenuOpener) => {
  const shown = shownOf(visible);
  const label = (
    <>
      Series{' '}
      {shown.map(({ name }) => (
        <Dot key={name} name={name} />
      ))}
      ({shown.length}/{choices.length})
    </>
  );
  return <Chip label={label} onClick={onOpenMenu} sx={{ '&&': { bgcolor: 'background.default' } }} />;
};

export const SeriesBar = ({ onOpenMenu, ...series }: SeriesProps & MenuOpener) => (
  <Paper
    variant="outlined"
    sx={{
      display: 'flex',
      alignItems: 'center',
      gap: 1.5,
      p: 0.5,
      pl: 1.25,
      whiteSpace: 'nowrap',
      '& label': { display: 'flex' },
      '& .MuiTypography-root': { fontSize: 12 },
    }}
  >
    <AllCheckbox {...series} />
    {choices.map(({ name, short, tooltip }) => (
      <Tooltip key={name} title={tooltip} placement="top" describeChild disableInteractive>
        <div>
          <SeriesCheckbox name={name} {...series}>
            {short}
          </SeriesCheckbox>
        </div>
      </Tooltip>
    ))}
    <ChartButton title="Open Series Menu" onClick={onOpenMenu}>
      <Tune />
    </ChartButton>
  </Paper>
);

/** An anchor nearer to the window's top than this has no room above it. */
const ROOM_ABOVE = 200;

export const SeriesPopover = ({
  anchor,
  onClose,
  ...series
}: SeriesProps & { anchor: HTMLElement; onClose: () => void }) => {
  const opensBelow = anchor.getBoundingClientRect().top < ROOM_ABOVE;
  return (
    <Popover
      open
      anchorEl={anchor}
      onClose={onClose}
      anchorOrigin={{ vertical: opensBelow ? 'bottom' : 'top', horizontal: 'center' }}
      transformOrigin={{ vertical: opensBelow ? 'top' : 'bottom', horizontal: 'center' }}
    >
      <Stack sx={{ width: 210, px: 1.5, py: 1, '& label': { py: 0.6 } }}>
        <Stack direction="row" sx={{ alignItems: 'center', justifyContent: 'space-between' }}>
          <Typography variant="subtitle2">Chart Series</Typography>
          <AllCheckbox {...series} />
        </Stack>
        <Divider sx={{ my: 0.5 }} />
        {choices.map(({ name, long }) => (
          <SeriesCheckbox key={name} name={name} {...series}>
            {long}
          </SeriesCheckbox>
        ))}
      </Stack>
    </Popover>
  );
};
