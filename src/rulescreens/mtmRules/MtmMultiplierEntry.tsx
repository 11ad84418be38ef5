import Box from '@mui/material/Box';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import { mtmKey } from '../../execution';
import { entryMargin, useBrokerCredential } from '../../execution/page';
import { type BrokerAccount, indianCurrencyFormatter } from '../../model';
import { useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import { useXtsBalance } from '../../orderupdates/page';
import type { MtmMultiplierRule } from '../../rules';
import {
  addMtmMultiplierRule,
  MTM_MISSING,
  mtmForLevels,
  removeMtmMultiplierRule,
  useIsTradingOnPaper,
  useMtmMultiplierRule,
} from '../../rules/page';
import { AddButton, ButtonPlace, CopyButton, DeleteButton } from '../fields/buttons';
import { FormError } from '../fields/RuleRow';
import { MtmRuleRow } from './MtmRuleRow';
import { PrimaryMtmLiveDisplay } from './mtmReadOuts';
import {
  cloneOf,
  initialMtmMultiplierRule,
  type MtmRuleDraft,
  ruleToStore,
  validateMultiplierRule,
} from './ruleDraft';

const usePrimaryMargin = (primary: BrokerAccount): number => {
  const cache = useQueryClient();
  // A component that reads the funds from the query is drawn again when they change.
  void useXtsBalance(primary).data;
  return entryMargin(cache, primary);
};

/** The stored rules, and the one row that is being filled in. */
const useRuleRows = (primary: BrokerAccount) => {
  const cache = useQueryClient();
  const { data: stored = [] } = useMtmMultiplierRule();
  const primaryMargin = usePrimaryMargin(primary);
  const defaultRow = { ...initialMtmMultiplierRule, primaryMargin: primaryMargin || '' };
  const [draft, setDraft] = useState<MtmRuleDraft>(defaultRow);
  const [error, setError] = useState<string>();

  useWhenChanged([stored.length === 0, primaryMargin], () => {
    if (stored.length === 0) setDraft(defaultRow);
    else setDraft((row) => ({ ...row, primaryMargin: row.primaryMargin || defaultRow.primaryMargin }));
  });

  const addMultiplierRule = () => {
    const mtm = mtmForLevels(cache.getQueryData(mtmKey(primary.id)));
    if (mtm === undefined) return setError(MTM_MISSING);
    const fault = validateMultiplierRule(draft, stored, mtm);
    setError(fault);
    if (fault) return;
    addMtmMultiplierRule(cache, ruleToStore(draft, mtm));
    setDraft({ ...initialMtmMultiplierRule, primaryMargin: draft.primaryMargin, reachType: draft.reachType });
    enqueueSnackbar('MTM Multiplier rule added successfully', { variant: 'success' });
  };
  const deleteMultiplierRule = (rule: MtmMultiplierRule) => {
    removeMtmMultiplierRule(cache, rule);
    enqueueSnackbar('Rule deleted', { variant: 'info' });
  };
  const cloneMultiplierRule = (rule: MtmMultiplierRule) => {
    setDraft(cloneOf(rule));
    const name = rule.secondaryBrokerName || 'account';
    enqueueSnackbar(`Cloned rule for ${name}. Adjust target and click Add.`, { variant: 'info' });
  };
  return {
    stored,
    draft,
    setDraft,
    error,
    primaryMargin,
    addMultiplierRule,
    deleteMultiplierRule,
    cloneMultiplierRule,
  };
};

const RuleRows = ({ primary, secondaries }: { primary: BrokerAccount; secondaries: BrokerAccount[] }) => {
  const { stored, draft, setDraft, error, primaryMargin, ...form } = useRuleRows(primary);
  const activeMargin = Math.max(Number(draft.primaryMargin || primaryMargin) || 0, 0);
  const around = { secondaries, primaryId: primary.id, primaryMargin };
  return (
    <>
      <Box role="group" aria-label="MTM multiplier rules">
        <Stack direction="row" sx={{ flexWrap: 'wrap', columnGap: 3, mb: 1 }}>
          <Typography variant="caption">
            Primary Account: <b>{primary.interactiveUserId || primary.brokerName || 'None'}</b>
          </Typography>
          <Typography variant="caption">
            Primary Margin: <b>{indianCurrencyFormatter(activeMargin)}</b>
          </Typography>
          <PrimaryMtmLiveDisplay brokerId={primary.id} activePrimaryMargin={activeMargin} />
        </Stack>
        {stored.map((rule) => (
          <MtmRuleRow key={rule.id} {...around} rule={{ ...rule, isDisabled: true }}>
            <CopyButton title="Clone Rule" onClick={() => form.cloneMultiplierRule(rule)} />
            <DeleteButton title="Delete Rule" onClick={() => form.deleteMultiplierRule(rule)} />
          </MtmRuleRow>
        ))}
        <MtmRuleRow {...around} rule={draft} onEdit={setDraft}>
          <AddButton title="Add Rule" onClick={form.addMultiplierRule} />
          <ButtonPlace />
          <ButtonPlace />
        </MtmRuleRow>
      </Box>
      <FormError>{error}</FormError>
    </>
  );
};

const Unavailable = ({ children }: { children: string }) => (
  <Typography variant="body2" sx={{ py: 2, textAlign: 'center', color: 'text.secondary' }}>
    {children}
  </Typography>
);

/** Rules that change how a family account copies once the primary's MTM reaches a level. */
export const MtmMultiplierEntry = () => {
  const { primaryBroker } = useInstrumentStoreContext();
  const { data: accounts } = useBrokerCredential();
  const isPaper = useIsTradingOnPaper();
  const secondaries = (accounts?.data ?? []).filter(
    ({ id, role }) => id !== primaryBroker.id && role !== 'primary',
  );
  if (isPaper)
    return <Unavailable>MTM Multiplier rules are only available in Live trading mode.</Unavailable>;
  if (secondaries.length === 0) {
    return (
      <Unavailable>
        At least two broker accounts (one primary and one secondary) are required to configure MTM Multiplier
        rules.
      </Unavailable>
    );
  }
  return <RuleRows key={primaryBroker.id} primary={primaryBroker} secondaries={secondaries} />;
};
