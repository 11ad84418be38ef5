import Button from '@mui/material/Button';
import Checkbox from '@mui/material/Checkbox';
import Stack from '@mui/material/Stack';
import TableCell from '@mui/material/TableCell';
import TableRow from '@mui/material/TableRow';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { AutoMultipliers } from '../../execution';
import type { BulkMultiplierRow } from './bulkRows';
import { baseText, CustomMultiplierField, FigureField, MultiplierField } from './pieces';

interface BulkRowProps {
  row: BulkMultiplierRow;
  /** The multipliers that the present margins suggest. */
  auto: AutoMultipliers;
  /** Takes the suggested multipliers over. */
  onAuto: () => void;
  onEdit: (change: Partial<BulkMultiplierRow>) => void;
}

const indices = {
  Nifty: { flag: 'customNifty', field: 'nifty_multiplier', autoField: 'niftyMultiplier' },
  Sensex: { flag: 'customSensex', field: 'sensex_multiplier', autoField: 'sensexMultiplier' },
} as const;

const CustomCell = ({ row, auto, onEdit, index }: BulkRowProps & { index: keyof typeof indices }) => {
  const { flag, field, autoField } = indices[index];
  return (
    <TableCell sx={{ width: 260 }}>
      <Stack direction="row" sx={{ alignItems: 'center', gap: 1 }}>
        <Checkbox
          checked={row[flag]}
          onChange={({ target }) => onEdit({ [flag]: target.checked })}
          slotProps={{ input: { 'aria-label': `Custom ${index} of ${row.brokerName}` } }}
        />
        {row[flag] ? (
          <>
            <CustomMultiplierField
              name={`${index} multiplier of ${row.brokerName}`}
              value={row[field]}
              onEdit={(text) => onEdit({ [field]: text })}
              sx={{ width: 96 }}
            />
            <Button
              size="small"
              color="secondary"
              disabled={auto[autoField] <= 0}
              onClick={() => onEdit({ [field]: auto[autoField] })}
            >
              Auto ({auto[autoField]})
            </Button>
          </>
        ) : (
          <Typography variant="body2" sx={{ color: 'text.secondary' }}>
            Inherits base ({baseText(row.multiplier)})
          </Typography>
        )}
      </Stack>
    </TableCell>
  );
};

export const BulkRow = (props: BulkRowProps) => {
  const { row, auto, onAuto, onEdit } = props;
  const hint = `Auto Calculate Base (${auto.multiplier}), Nifty (${auto.niftyMultiplier}), Sensex (${auto.sensexMultiplier})`;
  return (
    <TableRow>
      <TableCell sx={{ fontWeight: 600 }}>{row.brokerName}</TableCell>
      <TableCell>
        <FigureField
          name={`Margin of ${row.brokerName}`}
          value={row.margin}
          onEdit={(margin) => onEdit({ margin })}
          sx={{ width: 130 }}
        />
      </TableCell>
      <TableCell>
        <Tooltip title={hint} describeChild disableInteractive>
          <Button size="small" variant="outlined" color="secondary" onClick={onAuto}>
            Auto ({auto.multiplier})
          </Button>
        </Tooltip>
      </TableCell>
      <TableCell>
        <MultiplierField
          name={`Multiplier of ${row.brokerName}`}
          value={row.multiplier}
          onEdit={(multiplier) => onEdit({ multiplier })}
          sx={{ width: 120 }}
        />
      </TableCell>
      <CustomCell {...props} index="Nifty" />
      <CustomCell {...props} index="Sensex" />
    </TableRow>
  );
};
