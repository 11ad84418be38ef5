import InfoOutlined from '@mui/icons-material/InfoOutlined';
import Box from '@mui/material/Box';
import FormLabel, { type FormLabelProps } from '@mui/material/FormLabel';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';

const InfoIcon = ({ info, lowered = false }: { info: string; lowered?: boolean }) => (
  <Tooltip title={info} placement="top" arrow>
    <InfoOutlined
      sx={{ flexShrink: 0, fontSize: 14, color: 'text.secondary', mt: lowered ? 0.5 : 0 }}
      // Inside the label of a switch, a click would turn the switch.
      onClick={(event) => event.preventDefault()}
    />
  </Tooltip>
);

interface InfoLabelProps extends Pick<FormLabelProps, 'htmlFor' | 'id' | 'required' | 'sx'> {
  label: string;
  info: string;
}

/** A field's label with its help text behind an icon. `htmlFor` names the field. */
export const InfoLabel = ({ label, info, sx, ...rest }: InfoLabelProps) => (
  <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5, mb: 0.5 }}>
    <FormLabel
      {...rest}
      sx={[{ fontSize: 'body2.fontSize', overflowWrap: 'anywhere' }, ...(Array.isArray(sx) ? sx : [sx])]}
    >
      {label}
    </FormLabel>
    <InfoIcon info={info} />
  </Box>
);

interface InfoInlineLabelProps {
  label: string;
  info: string;
  /** Lowers the icon a little. */
  isMt?: boolean;
}

/** A label and its help icon on one line, for switches. */
export const InfoInlineLabel = ({ label, info, isMt }: InfoInlineLabelProps) => (
  <Box component="span" sx={{ display: 'inline-flex', alignItems: 'center', gap: 0.5 }}>
    <Typography component="span" variant="body2" noWrap>
      {label}
    </Typography>
    <InfoIcon info={info} lowered={isMt} />
  </Box>
);
