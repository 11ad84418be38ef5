import { styled } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { readable } from '../../ui/page';

/** The controls of one rule, left to right; they wrap where the panel is narrow. */
export const RuleRow = styled('div')(({ theme }) => ({
  display: 'flex',
  flexWrap: 'wrap',
  alignItems: 'flex-start',
  gap: theme.spacing(1.25, 0.75),
  padding: theme.spacing(0.75, 0),
  // A rule has many narrow fields: small margins leave more room for their words.
  '& .MuiInputBase-root': { height: 28 },
  '& .MuiInputBase-root .MuiInputBase-input': { paddingLeft: 8, paddingRight: 4, fontSize: 13 },
  '& .MuiInputBase-root .MuiInputBase-input.MuiSelect-select': { paddingRight: 22 },
  '& .MuiSelect-icon': { right: 3 },
  '& .MuiInputLabel-root': { maxWidth: 'none' },
  '& .MuiInputLabel-shrink': { transform: 'translate(9px, -7px) scale(0.75)' },
  '& fieldset': { padding: '0 3px' },
  '& .MuiFormHelperText-root': { marginRight: 0, lineHeight: 1.25 },
}));

/** Rows with a line between them, because each row may have wrapped. */
export const RuleRows = styled('section')(({ theme }) => ({
  '& > * + *': { borderTop: `1px dashed ${theme.palette.divider}`, paddingTop: theme.spacing(1.25) },
}));

/** Words or figures that stand in line with the fields of a row. */
export const RowText = styled('span')(({ theme }) => ({
  ...theme.typography.body2,
  lineHeight: '28px',
  whiteSpace: 'nowrap',
}));

export const FormError = ({ children }: { children?: string }) =>
  children ? (
    <Typography role="alert" variant="body2" sx={{ color: ({ palette }) => readable.error(palette.mode) }}>
      {children}
    </Typography>
  ) : null;

export const NoRules = () => (
  <Typography variant="body2" sx={{ py: 2, textAlign: 'center', color: 'text.secondary' }}>
    No Active Rules Found
  </Typography>
);
