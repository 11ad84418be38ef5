import IconButton, { type IconButtonProps } from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';

interface ChartButtonProps extends Pick<IconButtonProps, 'onClick' | 'children'> {
  title: string;
  /** For a button that switches something on and off. */
  isOn?: boolean;
}

/** A small button that lies on a chart. */
export const ChartButton = ({ title, isOn, ...button }: ChartButtonProps) => (
  <Tooltip title={title} disableInteractive>
    <IconButton
      {...button}
      aria-pressed={isOn}
      sx={{
        width: 26,
        height: 26,
        bgcolor: 'background.paper',
        '&[aria-pressed=true]': { color: '#fff', bgcolor: 'primary.main' },
      }}
    />
  </Tooltip>
);
