import CalculateIcon from '@mui/icons-material/CalculateOutlined';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import Popover from '@mui/material/Popover';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { type ReactNode, useState } from 'react';
import {
  baseText,
  type CopyMultipliers,
  CustomMultiplierField,
  isRefusedCustom,
  isRefusedMultiplier,
  MultiplierField,
  type Multipliers,
  multipliersOf,
  TradingMultiplierCalc,
  type Typed,
  tellWhatStays,
  withAuto,
} from '../../brokers/page';
import type { BrokerWisePositions } from '../../execution';
import { getAutoMultipliers } from '../../execution/page';
import { accountLabel, type ContractExpirations, indianCurrencyFormatter } from '../../model';
import { uncopiedText } from '../../rules/page';
import { HedgeSwitch } from '../../ui/page';
import { sendMultipliers } from './actions';

interface HeadingProps {
  title: string;
  auto: number;
  /** The field holds the automatic value. */
  isAuto: boolean;
  onAuto: () => void;
  children?: ReactNode;
}

const Heading = ({ title, auto, isAuto, onAuto, children }: HeadingProps) => (
  <Stack direction="row" sx={{ alignItems: 'center', gap: 1 }}>
    <Typography variant="body2" sx={{ mr: 'auto', fontWeight: 600 }}>
      {title}
    </Typography>
    <Button
      size="small"
      color="secondary"
      variant={isAuto ? 'contained' : 'outlined'}
      disabled={auto <= 0}
      onClick={onAuto}
    >
      Auto {auto > 0 && `(${auto})`}
    </Button>
    {children}
  </Stack>
);

/** The multiplier of one index. Its value stays while it is switched off. */
interface Custom {
  isOn: boolean;
  value: Typed;
}

const customOf = (value: number | null | undefined): Custom => ({ isOn: Boolean(value), value: value || 1 });
const sentOf = ({ isOn, value }: Custom): number | null => (isOn && value !== '' ? Number(value) : null);

interface CustomMultiplierProps {
  index: 'Nifty' | 'Sensex';
  custom: Custom;
  base: Typed;
  auto: number;
  onChange: (custom: Custom) => void;
}

const CustomMultiplier = ({ index, custom, base, auto, onChange }: CustomMultiplierProps) => (
  <Stack spacing={0.75}>
    <Heading
      title={`Custom ${index}`}
      auto={auto}
      isAuto={sentOf(custom) === auto}
      onAuto={() => onChange(customOf(auto))}
    >
      <HedgeSwitch
        checked={custom.isOn}
        onChange={(_, isOn) => onChange({ ...custom, isOn })}
        slotProps={{ input: { 'aria-label': `Custom ${index}` } }}
      />
    </Heading>
    {custom.isOn ? (
      <CustomMultiplierField
        placeholder={`${index} Multiplier`}
        value={custom.value}
        onEdit={(value) => onChange({ ...custom, value })}
      />
    ) : (
      <Typography variant="caption" sx={{ color: 'text.secondary' }}>
        Inherits base multiplier ({baseText(base)})
      </Typography>
    )}
  </Stack>
);

interface BrokerMultiplierPopoverProps {
  anchor: HTMLElement;
  account: BrokerWisePositions;
  primaryMargin: number;
  contracts: ContractExpirations | undefined;
  onClose: () => void;
}

/** Sets the multipliers of one family account. Open for as long as it is mounted. */
export const BrokerMultiplierPopover = (props: BrokerMultiplierPopoverProps) => {
  const { anchor, account, primaryMargin, contracts, onClose } = props;
  const [base, setBase] = useState<Typed>(account.multiplier);
  const [nifty, setNifty] = useState(customOf(account.nifty_multiplier));
  const [sensex, setSensex] = useState(customOf(account.sensex_multiplier));
  const [isCalculating, setIsCalculating] = useState(false);
  const margin = Number(account.margins?.total) || 0;
  const auto = getAutoMultipliers(primaryMargin, margin, contracts);
  const typed = {
    multiplier: Number(base),
    nifty_multiplier: sentOf(nifty),
    sensex_multiplier: sentOf(sensex),
  };
  const isRefused =
    isRefusedMultiplier(typed.multiplier) ||
    [typed.nifty_multiplier, typed.sensex_multiplier].some(isRefusedCustom);

  const label = accountLabel(account.brokerDetails);
  const uncopied = uncopiedText([{ label, held: account.positions, terms: typed }]);

  /** Puts multipliers into the fields, and answers what the fields show then. */
  const fill = (present: CopyMultipliers<number>, given: Multipliers) => {
    const multipliers = withAuto(present, given);
    setBase(multipliers.multiplier);
    setNifty(customOf(multipliers.nifty_multiplier));
    setSensex(customOf(multipliers.sensex_multiplier));
    tellWhatStays([[label, given]]);
    return multipliers;
  };
  const onApplyMultipliers = (given: Multipliers) => {
    // The calculator saves at once, and leaves out what has only been typed into the fields.
    sendMultipliers(account, fill(account, given), 'calculated and updated');
  };
  const saveBrokerMultiplier = () => {
    if (isRefused) return;
    sendMultipliers(account, typed, 'updated');
    onClose();
  };

  return (
    <>
      <Popover
        open
        anchorEl={anchor}
        onClose={onClose}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}
        transformOrigin={{ vertical: 'top', horizontal: 'right' }}
        // Popovers lie above all dialogs, so this one would hide the calculator's button.
        style={isCalculating ? { zIndex: 1 } : undefined}
      >
        <Stack spacing={1.5} sx={{ width: 320, p: 2 }}>
          <Stack direction="row" sx={{ alignItems: 'center', justifyContent: 'space-between' }}>
            <Typography sx={{ fontWeight: 600 }}>Set Multiplier</Typography>
            <Tooltip title="Open Multiplier Calculator">
              <IconButton edge="end" onClick={() => setIsCalculating(true)}>
                <CalculateIcon fontSize="medium" />
              </IconButton>
            </Tooltip>
          </Stack>
          <Stack spacing={0.75} sx={{ p: 1, borderRadius: 1, bgcolor: 'action.selected' }}>
            <Typography variant="caption" sx={{ textAlign: 'center' }}>
              Pri: ₹{indianCurrencyFormatter(primaryMargin)} | Sec: ₹{indianCurrencyFormatter(margin)}
            </Typography>
            <Button
              size="small"
              variant="outlined"
              color="secondary"
              disabled={auto.multiplier <= 0 && auto.niftyMultiplier <= 0}
              onClick={() => fill(typed, multipliersOf(auto))}
            >
              Auto All (Sensex & Nifty)
            </Button>
          </Stack>
          <Stack spacing={0.75}>
            <Heading
              title="Multiplier (Base / Sensex)"
              auto={auto.multiplier}
              isAuto={Number(base) === auto.multiplier}
              onAuto={() => setBase(auto.multiplier)}
            />
            <MultiplierField
              autoFocus
              name="Multiplier (Base / Sensex)"
              placeholder="1.0"
              value={base}
              onEdit={setBase}
              onKeyDown={(event) => {
                if (event.key !== 'Enter') return;
                // The focus goes back to the row's button, which the same key would press.
                event.preventDefault();
                saveBrokerMultiplier();
              }}
            />
          </Stack>
          <CustomMultiplier
            index="Nifty"
            custom={nifty}
            base={base}
            auto={auto.niftyMultiplier}
            onChange={setNifty}
          />
          <CustomMultiplier
            index="Sensex"
            custom={sensex}
            base={base}
            auto={auto.sensexMultiplier}
            onChange={setSensex}
          />
          {uncopied && <Typography variant="caption">{uncopied}</Typography>}
          <Button variant="contained" disabled={isRefused} onClick={saveBrokerMultiplier}>
            Update
          </Button>
        </Stack>
      </Popover>
      <TradingMultiplierCalc
        calcModalOpen={isCalculating}
        setCalcModalOpen={setIsCalculating}
        initialPrimaryMargin={primaryMargin}
        initialSecondaryMargin={margin}
        indexContractExpirations={contracts}
        onApplyMultipliers={onApplyMultipliers}
      />
    </>
  );
};
