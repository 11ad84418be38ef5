import Calculate from '@mui/icons-material/CalculateOutlined';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Chip from '@mui/material/Chip';
import FormControlLabel from '@mui/material/FormControlLabel';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Switch from '@mui/material/Switch';
import TextField from '@mui/material/TextField';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { type ReactNode, useState } from 'react';
import { getAutoMultipliers } from '../../execution/page';
import { accountLabel, type BrokerAccount, indianCurrencyFormatter } from '../../model';
import { baseText } from '../multipliers/pieces';
import { TradingMultiplierCalc } from '../multipliers/TradingMultiplierCalc';
import { type Multipliers, multipliersOf, tellWhatStays, withAuto } from '../multipliers/withAuto';
import { type FieldValues, refusalOf } from './accountFields';
import { useFunds } from './useFunds';

interface MultiplierInputProps {
  label: string;
  placeholder: string;
  auto: number;
  value: string;
  /** Says what a 0 stands for, where that is not nothing. */
  zero?: string;
  onChange: (value: string) => void;
}

const MultiplierInput = ({ label, placeholder, auto, value, zero, onChange }: MultiplierInputProps) => {
  const refusal = refusalOf('Multiplier', value);
  const isAuto = auto > 0 && Number(value) === auto;
  return (
    <Stack direction="row" sx={{ gap: 1, alignItems: 'flex-start' }}>
      <Button
        variant={isAuto ? 'contained' : 'outlined'}
        color="secondary"
        disabled={auto <= 0}
        onClick={() => onChange(String(auto))}
      >
        Auto {auto > 0 && `(${auto})`}
      </Button>
      <TextField
        value={value}
        placeholder={placeholder}
        error={Boolean(refusal)}
        helperText={refusal ?? (value && Number(value) === 0 && zero)}
        onChange={({ target }) => onChange(target.value)}
        slotProps={{ htmlInput: { 'aria-label': label, inputMode: 'decimal' } }}
        sx={{ width: 160 }}
      />
    </Stack>
  );
};

const Row = ({ name, caption, children }: { name: ReactNode; caption: string; children: ReactNode }) => (
  <Stack
    direction="row"
    sx={{ alignItems: 'center', justifyContent: 'space-between', gap: 2, minHeight: 48 }}
  >
    <div>
      {name}
      <Typography variant="caption" component="p" color="textSecondary">
        {caption}
      </Typography>
    </div>
    {children}
  </Stack>
);

interface IndexRowProps {
  index: 'Nifty' | 'Sensex';
  auto: number;
  base: string;
  value: string | null;
  onChange: (value: string | null) => void;
}

const IndexRow = ({ index, auto, base, value, onChange }: IndexRowProps) => {
  const inherited = `Inherits base (${baseText(base)})`;
  const name = `${index} Multiplier`;
  const toggle = (
    <Switch size="small" checked={value !== null} onChange={(_, isOwn) => onChange(isOwn ? '' : null)} />
  );
  return (
    <Row
      name={<FormControlLabel label={`Custom ${name}`} control={toggle} />}
      caption={value === null ? inherited : `Specific multiplier for ${index}`}
    >
      {value === null ? (
        <Typography color="textSecondary">{inherited}</Typography>
      ) : (
        <MultiplierInput
          label={name}
          placeholder={name}
          auto={auto}
          value={value}
          zero="0 stands for the base multiplier"
          onChange={onChange}
        />
      )}
    </Row>
  );
};

interface MultiplierPanelProps {
  account: BrokerAccount;
  accounts: BrokerAccount[];
  values: FieldValues;
  onChange: (values: FieldValues) => void;
}

/** An account's multipliers, beside those that its funds suggest. */
export const MultiplierPanel = ({ account, accounts, values, onChange }: MultiplierPanelProps) => {
  const [isCalculating, setCalculating] = useState(false);
  const { primaryTotal, totalOf, indexContractExpirations } = useFunds();
  const total = totalOf(account);
  const auto = getAutoMultipliers(primaryTotal, total, indexContractExpirations);
  const apply = (given: Multipliers) => {
    const present = {
      multiplier: values.value,
      nifty_multiplier: values.nifty,
      sensex_multiplier: values.sensex,
    };
    const { multiplier, nifty_multiplier, sensex_multiplier } = withAuto(present, given);
    onChange({
      value: String(multiplier),
      nifty: nifty_multiplier?.toString() ?? null,
      sensex: sensex_multiplier?.toString() ?? null,
    });
    tellWhatStays([[accountLabel(account), given]]);
  };

  return (
    <Stack sx={{ gap: 1.5 }}>
      <Stack
        direction="row"
        sx={{ alignItems: 'center', gap: 1, p: 1.5, borderRadius: 1, bgcolor: 'action.hover' }}
      >
        <Box sx={{ flex: 1, typography: 'body2' }}>
          <div>
            Primary Total: <b>₹{indianCurrencyFormatter(primaryTotal)}</b>
          </div>
          <div>
            Secondary Total: <b>₹{indianCurrencyFormatter(total)}</b>
          </div>
        </Box>
        <Button
          variant="outlined"
          disabled={auto.multiplier <= 0 && auto.niftyMultiplier <= 0}
          onClick={() => apply(multipliersOf(auto))}
        >
          Auto All
        </Button>
        <Tooltip title="Open Trading Multiplier Calculator">
          <IconButton onClick={() => setCalculating(true)}>
            <Calculate fontSize="small" />
          </IconButton>
        </Tooltip>
      </Stack>
      <Row
        name={
          <>
            <Chip size="small" label="Base" /> Multiplier
          </>
        }
        caption="(Sensex in auto / Default)"
      >
        <MultiplierInput
          label="Multiplier"
          placeholder="1.0"
          auto={auto.multiplier}
          value={values.value}
          onChange={(value) => onChange({ ...values, value })}
        />
      </Row>
      <IndexRow
        index="Nifty"
        auto={auto.niftyMultiplier}
        base={values.value}
        value={values.nifty}
        onChange={(nifty) => onChange({ ...values, nifty })}
      />
      <IndexRow
        index="Sensex"
        auto={auto.sensexMultiplier}
        base={values.value}
        value={values.sensex}
        onChange={(sensex) => onChange({ ...values, sensex })}
      />
      <TradingMultiplierCalc
        calcModalOpen={isCalculating}
        setCalcModalOpen={setCalculating}
        initialPrimaryMargin={primaryTotal}
        initialSecondaryMargin={total}
        brokers={accounts}
        indexContractExpirations={indexContractExpirations}
        onApplyMultipliers={apply}
      />
    </Stack>
  );
};
