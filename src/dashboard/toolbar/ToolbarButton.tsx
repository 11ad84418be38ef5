import IconButton, { type IconButtonProps } from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';

interface ToolbarButtonProps extends Pick<IconButtonProps, 'children' | 'disabled' | 'onClick'> {
  /** Shown on the pointer, and the button's name. */
  title: string;
}

export const ToolbarButton = ({ title, children, disabled, onClick }: ToolbarButtonProps) => (
  <Tooltip title={title}>
    {/* A disabled button sends no pointer events, so the tooltip listens to this element. */}
    <span>
      <IconButton
        size="small"
        aria-label={title}
        disabled={disabled}
        onClick={onClick}
        sx={{ width: 'auto', minWidth: 30, height: 30, gap: 0.5, px: 0.75 }}
      >
        {children}
      </IconButton>
    </span>
  </Tooltip>
);
