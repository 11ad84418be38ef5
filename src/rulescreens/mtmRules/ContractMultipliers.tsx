import TuneIcon from '@mui/icons-material/Tune';
import Button from '@mui/material/Button';
import FormControlLabel from '@mui/material/FormControlLabel';
import IconButton from '@mui/material/IconButton';
import Popover from '@mui/material/Popover';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import type { BrokerAccount } from '../../model';
import type { MtmMultiplierRule } from '../../rules';
import { HedgeSwitch } from '../../ui/page';
import { INDEX_NAMES, type IndexName, indexFields, multipliersTooltip, withCustom } from './ruleDraft';
import { multiplierProps, StepField } from './StepField';

interface ContractMultipliersProps {
  rule: MtmMultiplierRule;
  account: BrokerAccount | undefined;
  onEdit: (rule: MtmMultiplierRule) => void;
}

const IndexMultiplier = ({
  rule,
  account,
  onEdit,
  index,
}: ContractMultipliersProps & { index: IndexName }) => {
  const { flag, field } = indexFields[index];
  return (
    <Stack spacing={1}>
      <FormControlLabel
        label={`Custom ${index}`}
        labelPlacement="start"
        control={
          <HedgeSwitch
            checked={rule[flag]}
            onChange={(_, isOn) => onEdit(withCustom(rule, index, isOn, account))}
          />
        }
        sx={{ justifyContent: 'space-between' }}
      />
      {rule[flag] ? (
        <StepField
          {...multiplierProps}
          label={`${index} Multiplier`}
          value={rule[field]}
          onEdit={(text) => onEdit({ ...rule, [field]: text })}
          width="100%"
        />
      ) : (
        <Typography variant="caption" sx={{ color: 'text.secondary' }}>
          Inherits base multiplier ({rule.secondaryMultiplier || 1})
        </Typography>
      )}
    </Stack>
  );
};

/** The button and the popover in which a rule gets multipliers of its own for NIFTY and SENSEX. */
export const ContractMultipliers = (props: ContractMultipliersProps) => {
  const { rule } = props;
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const close = () => setAnchor(null);
  const isOff = rule.actionType === 'EXIT_ALL';
  const isCustom = !isOff && (rule.customNifty || rule.customSensex);
  return (
    <>
      <Tooltip title={multipliersTooltip(rule)} describeChild disableInteractive>
        <span>
          <IconButton
            aria-label="Contract Multipliers"
            disabled={rule.isDisabled || isOff}
            onClick={({ currentTarget }) => setAnchor(currentTarget)}
            sx={{ display: 'flex', width: 28, height: 28, ...(isCustom && { borderColor: 'primary.main' }) }}
          >
            <TuneIcon />
          </IconButton>
        </span>
      </Tooltip>
      <Popover
        open={anchor !== null}
        anchorEl={anchor}
        onClose={close}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
      >
        <Stack spacing={1.5} sx={{ width: 260, p: 2 }}>
          <Stack direction="row" sx={{ justifyContent: 'space-between', alignItems: 'baseline' }}>
            <Typography sx={{ fontWeight: 600 }}>Contract Multipliers</Typography>
            <Typography variant="caption">Base: {rule.secondaryMultiplier || 1}</Typography>
          </Stack>
          {INDEX_NAMES.map((index) => (
            <IndexMultiplier key={index} {...props} index={index} />
          ))}
          <Button variant="contained" size="small" onClick={close}>
            Done
          </Button>
        </Stack>
      </Popover>
    </>
  );
};
