import Box from '@mui/material/Box';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { type ReactNode, useState } from 'react';
import { type BrokerAccount, takesPart } from '../../model';
import type { SecondaryBrokerRuleAction } from '../../rules';
import { selectMenuProps } from '../../ui/page';
import { RowButtons } from '../fields/buttons';
import { ChoiceField } from '../fields/ChoiceField';
import { RowText, RuleRow } from '../fields/RuleRow';
import { ACTION_LABEL_MAP } from './actionLabels';
import { ContractMultipliers } from './ContractMultipliers';
import { RowMtmLiveDisplay } from './mtmReadOuts';
import {
  type MtmRuleDraft,
  reachText,
  reachTooltip,
  secondaryLabel,
  withAccount,
  withReach,
} from './ruleDraft';
import { multiplierProps, StepField } from './StepField';

const REACH_LABELS = { PERCENT: '% Reach', MTM: 'MTM (₹)' } as const;
const NO_ACCOUNT = 'Select Acc.';

const choicesOf = <Value extends string>(labels: Record<Value, string>) =>
  Object.entries(labels) as [Value, string][];

/** A tooltip that shows only over the field itself: to React, the opened list of a select is a part of the field. */
const Hint = ({ title, children }: { title: string; children: ReactNode }) => {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Tooltip title={title} open={isOpen} placement="top" describeChild disableInteractive>
      <Box
        onMouseOver={({ currentTarget, target }) => setIsOpen(currentTarget.contains(target as Node))}
        onMouseLeave={() => setIsOpen(false)}
        sx={{ display: 'flex' }}
      >
        {children}
      </Box>
    </Tooltip>
  );
};

const AccountName = ({ account }: { account: BrokerAccount }) => (
  <Typography component="span" variant="inherit" color={takesPart(account) ? 'success' : 'error'}>
    {secondaryLabel(account)}
  </Typography>
);

interface MtmRuleRowProps {
  /** A stored rule is shown, but cannot be edited. */
  rule: MtmRuleDraft;
  secondaries: readonly BrokerAccount[];
  primaryId: number;
  /** Counts while the rule has no margin of its own. */
  primaryMargin: number;
  onEdit?: (rule: MtmRuleDraft) => void;
  /** The row's buttons. */
  children: ReactNode;
}

export const MtmRuleRow = (props: MtmRuleRowProps) => {
  const { rule, secondaries, primaryId, primaryMargin, onEdit = () => {}, children } = props;
  const { isDisabled: disabled, reachType = 'PERCENT', actionType = 'SET_MULTIPLIER' } = rule;
  const edit = (change: Partial<MtmRuleDraft>) => onEdit({ ...rule, ...change });
  const byId = (id: unknown) => secondaries.find((account) => account.id === Number(id));
  const account = byId(rule.secondaryBrokerId);
  const accountName = rule.secondaryBrokerName || NO_ACCOUNT;
  const margin = Number(rule.primaryMargin) || primaryMargin;
  const isRupees = reachType === 'MTM';
  const isExit = actionType === 'EXIT_ALL';

  return (
    <RuleRow>
      <Hint title={REACH_LABELS[reachType]}>
        <ChoiceField
          label="Target"
          value={reachType}
          choices={choicesOf(REACH_LABELS)}
          onChoose={(type) => edit({ reachType: type })}
          disabled={disabled}
        />
      </Hint>
      {!isRupees && (
        <StepField
          label="Primary Margin"
          value={rule.primaryMargin}
          onEdit={(text) => edit({ primaryMargin: text })}
          min={0}
          disabled={disabled}
          width={104}
        />
      )}
      <Hint title={reachTooltip(rule, margin)}>
        <StepField
          {...(isRupees
            ? { label: 'Reach MTM', unit: '₹', step: 500 }
            : { label: 'Reach', unit: '%', step: 0.05 })}
          value={reachText(rule)}
          onEdit={(text) => onEdit(withReach(rule, text))}
          disabled={disabled}
          width={isRupees ? 104 : 76}
        />
      </Hint>
      <Hint title={account ? secondaryLabel(account) : accountName}>
        <Select<number | ''>
          size="small"
          displayEmpty
          value={account?.id ?? ''}
          renderValue={() => (account ? <AccountName account={account} /> : accountName)}
          onChange={({ target }) => onEdit(withAccount(rule, byId(target.value)!))}
          disabled={disabled}
          MenuProps={selectMenuProps}
          SelectDisplayProps={{ 'aria-label': 'Secondary account' }}
          sx={{ width: 116 }}
        >
          <MenuItem value="" disabled>
            {NO_ACCOUNT}
          </MenuItem>
          {secondaries.map((secondary) => (
            <MenuItem key={secondary.id} value={secondary.id}>
              <AccountName account={secondary} />
            </MenuItem>
          ))}
        </Select>
      </Hint>
      <Hint title={ACTION_LABEL_MAP[actionType]}>
        <ChoiceField<SecondaryBrokerRuleAction>
          label="Action on Trigger"
          value={actionType}
          choices={choicesOf(ACTION_LABEL_MAP)}
          onChoose={(action) => edit({ actionType: action })}
          disabled={disabled}
          width={150}
        />
      </Hint>
      <StepField
        {...multiplierProps}
        label="Multiplier"
        placeholder="e.g. 0.3"
        value={isExit ? 'N/A' : rule.secondaryMultiplier}
        onEdit={(text) => edit({ secondaryMultiplier: text, isMultiplierTyped: true })}
        disabled={disabled || isExit}
        width={76}
      />
      <ContractMultipliers rule={rule} account={account} onEdit={onEdit} />
      <RowButtons>
        {children}
        <RowText sx={{ minWidth: 64, textAlign: 'right' }}>
          <RowMtmLiveDisplay brokerId={primaryId} primaryMargin={margin} reachType={reachType} />
        </RowText>
      </RowButtons>
    </RuleRow>
  );
};
