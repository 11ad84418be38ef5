import Box from '@mui/material/Box';
import Divider from '@mui/material/Divider';
import Typography from '@mui/material/Typography';
import { DELTA_CHECKS } from '../../rules';
import { readable } from '../../ui/page';
import { ChoiceField } from '../fields/ChoiceField';
import { NumberField } from '../fields/NumberField';
import { RowText } from '../fields/RuleRow';
import { bind, type DeltaFields } from './deltaForm';

const checks = [
  [DELTA_CHECKS.DELTA, 'Diff Wise'],
  [DELTA_CHECKS.SPOT, 'Spot Wise'],
  [DELTA_CHECKS.SYNTHETIC, 'Synt. Wise'],
] as const;

const captions = {
  [DELTA_CHECKS.DELTA]: 'From',
  [DELTA_CHECKS.SPOT]: 'Spot Diff.',
  [DELTA_CHECKS.SYNTHETIC]: 'Synth. Diff',
};

const sides = {
  CE: { from: 'fromDelta', to: 'toDelta', ofBand: 'Up', maxLength: 3 },
  PE: { from: 'fromDeltaPE', to: 'toDeltaPE', ofBand: 'Low', maxLength: 4 },
} as const;

const Side = ({ side, ...fields }: DeltaFields & { side: keyof typeof sides }) => {
  const { values, errors } = fields;
  const { from, to, ofBand, maxLength } = sides[side];
  const { text } = bind(fields);
  const isByDelta = values.checkMethod === DELTA_CHECKS.DELTA;
  const name = isByDelta ? side : ofBand;
  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: 'auto auto', columnGap: 0.75 }}>
      <RowText sx={{ fontWeight: 'bold' }}>{name}</RowText>
      <Box
        sx={{
          display: 'flex',
          gap: 0.75,
          my: '-7px',
          px: 0.75,
          py: '6px',
          border: 1,
          borderColor: 'divider',
          borderRadius: 1,
        }}
      >
        <RowText>{captions[values.checkMethod]} : </RowText>
        <NumberField
          label={isByDelta ? 'Delta' : 'Diff. Point'}
          name={`${name} from`}
          {...text(from)}
          maxLength={maxLength}
          width={64}
        />
        <RowText>To : </RowText>
        <NumberField label="To" name={`${name} to`} {...text(to)} maxLength={maxLength} width={52} />
      </Box>
      {(errors[from] || errors[to]) && (
        <Typography
          role="alert"
          variant="caption"
          sx={({ palette }) => ({
            gridColumn: 2,
            display: 'flex',
            justifyContent: 'space-between',
            gap: 1,
            mt: 1,
            px: 0.75,
            fontSize: 11,
            color: readable.error(palette.mode),
          })}
        >
          <span>{errors[from]}</span>
          <span>{errors[to]}</span>
        </Typography>
      )}
    </Box>
  );
};

/** When the rule acts, and to which delta. */
export const TriggerFields = (fields: DeltaFields) => (
  <>
    <ChoiceField
      name="Delta Check"
      placeholder="Delta Check"
      choices={checks}
      width={104}
      {...bind(fields).choice('checkMethod')}
    />
    <Side side="CE" {...fields} />
    <Divider orientation="vertical" sx={{ height: 28, mx: 0.25 }} />
    <Side side="PE" {...fields} />
  </>
);
