import AddIcon from '@mui/icons-material/Add';
import ContentCopyIcon from '@mui/icons-material/ContentCopy';
import DeleteIcon from '@mui/icons-material/Delete';
import EditIcon from '@mui/icons-material/Edit';
import KeyboardReturnIcon from '@mui/icons-material/KeyboardReturn';
import Button, { type ButtonProps } from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import type SvgIcon from '@mui/material/SvgIcon';
import { styled } from '@mui/material/styles';
import Tooltip, { type TooltipProps } from '@mui/material/Tooltip';
import type { ComponentType, MouseEventHandler } from 'react';
import { keepFocusAway } from '../../trading/page';

interface RowButtonProps {
  /** The tooltip. */
  title?: string;
  /** The accessible name, where there is no tooltip. */
  name?: string;
  placement?: TooltipProps['placement'];
  onClick?: MouseEventHandler;
  disabled?: boolean;
}

const rowButton =
  (Icon: typeof SvgIcon) =>
  ({ title, name = title, placement, ...button }: RowButtonProps) => (
    <Tooltip title={title} placement={placement} describeChild disableInteractive>
      {/* A disabled button sends no mouse events, so the tooltip listens to this element. */}
      <span>
        <IconButton
          {...button}
          aria-label={name}
          onMouseDown={keepFocusAway}
          sx={{ display: 'flex', width: 28, height: 28 }}
        >
          <Icon fontSize="small" />
        </IconButton>
      </span>
    </Tooltip>
  );

export const AddButton = rowButton(AddIcon);
export const CopyButton = rowButton(ContentCopyIcon);
export const EditButton = rowButton(EditIcon);

/** Ignores the second click of a double click: it was meant for something that the first one has moved away. */
const onFirstClick =
  (RowButton: ComponentType<RowButtonProps>) =>
  ({ onClick, ...button }: RowButtonProps) => (
    <RowButton {...button} onClick={(event) => event.detail < 2 && onClick?.(event)} />
  );

export const PlaceNowButton = onFirstClick(rowButton(KeyboardReturnIcon));
export const DeleteButton = onFirstClick(rowButton(DeleteIcon));

/** Keeps the place of a button that comes or goes with the rule's state, so that no other takes it. */
export const ButtonPlace = styled('span')({ width: 28 });

/** The buttons of a row stay together, at its end. */
export const RowButtons = styled('div')(({ theme }) => ({
  display: 'flex',
  gap: theme.spacing(0.5),
  marginLeft: 'auto',
}));

export const WordButton = ({ sx, ...props }: ButtonProps) => (
  <Button variant="outlined" size="small" {...props} sx={{ height: 28, minWidth: 48, px: 1, ...sx }} />
);

export const AddRuleButton = ({ onClick }: { onClick: () => void }) => (
  <WordButton variant="contained" onClick={onClick} sx={{ px: 1.5 }}>
    Add Rule
  </WordButton>
);

const colours: Record<string, ButtonProps['color']> = {
  BUY: 'success',
  SELL: 'error',
  CE: 'success',
  PE: 'warning',
};

interface SwitchButtonProps<Word> {
  value: Word;
  between: readonly [Word, Word];
  onSwitch: (word: Word) => void;
  disabled?: boolean;
}

/** Shows one of two words, and the other after a click. */
export const SwitchButton = <Word extends string>(props: SwitchButtonProps<Word>) => {
  const { value, between, onSwitch, disabled } = props;
  const [one, other] = between;
  const letters = Math.max(one.length, other.length);
  return (
    <WordButton
      color={colours[value]}
      disabled={disabled}
      onClick={() => onSwitch(value === one ? other : one)}
      sx={{ minWidth: 16 + 8 * letters, fontWeight: 'bold' }}
    >
      {value}
    </WordButton>
  );
};

export const SIDES = ['BUY', 'SELL'] as const;
export const OPTION_TYPES = ['CE', 'PE'] as const;
