import CloseIcon from '@mui/icons-material/Close';
import Chip from '@mui/material/Chip';
import Dialog, { type DialogProps } from '@mui/material/Dialog';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import TextField, { type TextFieldProps } from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { type ReactNode, useId } from 'react';
import { takeCommaAsPoint } from '../../ui/page';

/** The text of a field, or the number that the program has put there. */
export type Typed = string | number;

interface TitledDialogProps {
  open: boolean;
  onClose: () => void;
  title: string;
  badge?: string;
  maxWidth: DialogProps['maxWidth'];
  children: ReactNode;
}

export const TitledDialog = ({ title, badge, children, ...dialog }: TitledDialogProps) => {
  const titleId = useId();
  return (
    <Dialog {...dialog} fullWidth aria-labelledby={titleId}>
      <Stack
        direction="row"
        sx={{ alignItems: 'center', gap: 1.5, px: 2.5, py: 1.5, borderBottom: 1, borderColor: 'divider' }}
      >
        <Typography id={titleId} component="h2" variant="h6" sx={{ fontWeight: 600 }}>
          {title}
        </Typography>
        {badge && <Chip label={badge} />}
        <IconButton edge="end" aria-label="Close" onClick={dialog.onClose} sx={{ ml: 'auto' }}>
          <CloseIcon />
        </IconButton>
      </Stack>
      {children}
    </Dialog>
  );
};

type FigureFieldProps = Omit<TextFieldProps, 'value' | 'onChange' | 'name'> & {
  /** The accessible name, where there is no label. */
  name?: string;
  value: Typed;
  onEdit: (text: string) => void;
};

export const FigureField = ({ name, onEdit, ...field }: FigureFieldProps) => (
  <TextField
    size="small"
    type="number"
    {...field}
    onChange={({ target }) => onEdit(target.value)}
    slotProps={{
      inputLabel: { shrink: true },
      htmlInput: { step: 'any', min: 0, 'aria-label': name },
      // The wheel scrolls the list of accounts, and must not change the number that has the focus.
      input: { onWheel: ({ target }) => (target as HTMLElement).blur() },
    }}
  />
);

const RefusingField = ({ refusal, ...field }: FigureFieldProps & { refusal: string | false }) => (
  <FigureField {...field} onBeforeInput={takeCommaAsPoint} error={Boolean(refusal)} helperText={refusal} />
);

/** With a multiplier below 0, an account would copy nothing, and nobody would notice. */
export const isRefusedMultiplier = (value: Typed | null | undefined): boolean => Number(value) < 0;

export const MultiplierField = (props: FigureFieldProps) => (
  <RefusingField {...props} refusal={isRefusedMultiplier(props.value) && 'Must not be below 0'} />
);

/** A 0 would stand for the base multiplier, where the trader means that nothing is copied. */
export const isRefusedCustom = (value: Typed | null | undefined): boolean =>
  (value ?? '') !== '' && !(Number(value) > 0);

/** The multiplier of one index. */
export const CustomMultiplierField = (props: FigureFieldProps) => (
  <RefusingField {...props} refusal={isRefusedCustom(props.value) && 'Must be above 0'} />
);

/** The text for the base multiplier, which counts for an index without its own. */
export const baseText = (base: Typed | null | undefined): string =>
  Number(base) ? String(base) : '0: nothing is copied';
