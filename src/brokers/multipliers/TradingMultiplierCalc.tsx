import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import DialogContent from '@mui/material/DialogContent';
import ListSubheader from '@mui/material/ListSubheader';
import MenuItem from '@mui/material/MenuItem';
import Stack from '@mui/material/Stack';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { multiplierBreakdown } from '../../execution';
import { getAutoMultipliers } from '../../execution/page';
import { ExpiringInstrumentOptions, indianCurrencyFormatter, stocks } from '../../model';
import { selectMenuProps } from '../../ui/page';
import { AutoTiles, BreakdownCards } from './CalculatorResults';
import { FigureField, TitledDialog } from './pieces';
import { type CalculatorStart, useCalculator } from './useCalculator';
import { multipliersOf } from './withAuto';

interface TradingMultiplierCalcProps extends CalculatorStart {
  setCalcModalOpen: (isOpen: boolean) => void;
}

const Heading = ({ children }: { children: string }) => (
  <Typography variant="subtitle2" component="h3" sx={{ fontWeight: 600 }}>
    {children}
  </Typography>
);

const itemOf = (name: string) => (
  <MenuItem key={name} value={name} dense>
    {name}
  </MenuItem>
);

const UnderlyingSelect = ({ value, onChoose }: { value: string; onChoose: (name: string) => void }) => (
  <TextField
    select
    fullWidth
    label="Instrument"
    value={value}
    onChange={({ target }) => onChoose(target.value)}
    slotProps={{ select: { MenuProps: selectMenuProps } }}
  >
    <ListSubheader disableSticky>Index</ListSubheader>
    {ExpiringInstrumentOptions.filter((name) => !stocks.includes(name)).map(itemOf)}
    <ListSubheader disableSticky>Stocks</ListSubheader>
    {stocks.map(itemOf)}
  </TextField>
);

/** Works out a family account's multipliers from its margin and the primary's. The calculator itself saves nothing. */
export const TradingMultiplierCalc = (props: TradingMultiplierCalcProps) => {
  const { calcModalOpen, setCalcModalOpen, onApplyMultipliers } = props;
  const { fields, contracts, edit, chooseInstrument } = useCalculator(props);
  const figures = {
    primaryMargin: Number(fields.primaryMargin) || 0,
    secondaryMargin: Number(fields.secondaryMargin) || 0,
    lotSize: Number(fields.lotSize) || 0,
    freezeQty: Number(fields.freezeQty) || 0,
  };
  const { ratio, theoreticalQty, lower, upper } = multiplierBreakdown(figures);
  const auto = getAutoMultipliers(figures.primaryMargin, figures.secondaryMargin, contracts);

  const close = () => setCalcModalOpen(false);
  const apply = () => {
    onApplyMultipliers?.(multipliersOf(auto));
    close();
  };
  const field = (name: keyof typeof figures, label: string, helperText?: string) => (
    <FigureField
      fullWidth
      size="medium"
      label={label}
      value={fields[name]}
      onEdit={(text) => edit({ [name]: text })}
      helperText={helperText}
    />
  );
  const marginField = (name: keyof typeof figures, label: string) =>
    field(name, label, figures[name] > 0 ? `₹${indianCurrencyFormatter(figures[name])}` : ' ');

  return (
    <TitledDialog
      open={calcModalOpen}
      onClose={close}
      title="Trading Multiplier Calculator"
      badge="Auto Multiplier Mode"
      maxWidth="md"
    >
      <DialogContent sx={{ display: 'flex', flexDirection: 'column', gap: 1.5, py: 2 }}>
        <Heading>Account Parameters</Heading>
        <Stack direction="row" spacing={1.5}>
          {marginField('primaryMargin', 'Primary Margin (Master)')}
          {marginField('secondaryMargin', 'Secondary Margin (Child)')}
        </Stack>
        <Heading>Custom Instrument Constraints</Heading>
        <Stack direction="row" spacing={1.5}>
          <UnderlyingSelect value={fields.instrumentName} onChoose={chooseInstrument} />
          {field('lotSize', 'Lot Size')}
          {field('freezeQty', 'Freeze Qty (Max Order)')}
        </Stack>
        <Typography variant="body2" sx={{ color: 'text.secondary' }}>
          Ideal Capital Ratio: <b>{ratio.toFixed(4)}</b> | Theoretical Max Qty for Secondary:{' '}
          <b>{theoreticalQty.toFixed(2)}</b>
        </Typography>
        <Box sx={{ p: 1.5, borderRadius: 1, bgcolor: 'action.selected' }}>
          <Stack
            direction="row"
            sx={{ alignItems: 'center', justifyContent: 'space-between', gap: 2, mb: 1.5 }}
          >
            <div>
              <Heading>AUTO MULTIPLIERS OPTION</Heading>
              <Typography variant="caption" sx={{ color: 'text.secondary' }}>
                Auto options calculated based on Primary & Secondary total margins (Sensex & Nifty
                constraints)
              </Typography>
            </div>
            {onApplyMultipliers && (
              <Button
                variant="contained"
                disabled={auto.multiplier <= 0 && auto.niftyMultiplier <= 0}
                onClick={apply}
              >
                Apply Auto Multipliers
              </Button>
            )}
          </Stack>
          <AutoTiles auto={auto} />
        </Box>
        <Heading>{`Selected Instrument Breakdown (${fields.instrumentName}):`}</Heading>
        <BreakdownCards lower={lower} upper={upper} />
      </DialogContent>
    </TitledDialog>
  );
};
