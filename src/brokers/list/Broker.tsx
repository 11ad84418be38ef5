import AutoFixHigh from '@mui/icons-material/AutoFixHighOutlined';
import Calculate from '@mui/icons-material/CalculateOutlined';
import PlayArrow from '@mui/icons-material/PlayArrowRounded';
import Stop from '@mui/icons-material/StopRounded';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { type BrokerAccount, takesPart } from '../../model';
import { leftOpenText, useEndingQuestion, useSafeExit } from '../../rules/page';
import { NoDataFound } from '../../ui/page';
import { useFailureWatch } from '../form/useFailureWatch';
import { BulkMultiplierModal } from '../multipliers/BulkMultiplierModal';
import { TradingMultiplierCalc } from '../multipliers/TradingMultiplierCalc';
import { accountFields, type FieldAction } from './accountFields';
import { BrokerFieldDialog } from './BrokerFieldDialog';
import { BrokerTable } from './BrokerTable';
import { Confirmation, type Question } from './Confirmation';
import { type AccountChanges, familyIn, useAccountChanges } from './useAccountChanges';
import { useAccountList } from './useAccountList';
import { useCredentials } from './useCredentials';
import { useFunds } from './useFunds';

const Tool = ({ title, onClick, children }: { title: string; onClick: () => void; children: ReactNode }) => (
  <Tooltip title={title}>
    <IconButton onClick={onClick}>{children}</IconButton>
  </Tooltip>
);

interface ToolbarProps {
  accounts: BrokerAccount[];
  changes: AccountChanges;
  onCreate: () => void;
}

const Toolbar = ({ accounts, changes, onCreate }: ToolbarProps) => {
  const [isCalculating, setCalculating] = useState(false);
  const [isBulkOpen, setBulkOpen] = useState(false);
  const cache = useQueryClient();
  const { mayEnd, question } = useEndingQuestion();
  const disableFamily = async () => {
    const text = leftOpenText(cache, familyIn(accounts));
    if (await mayEnd({ title: 'Disable all family accounts?', confirmLabel: 'Disable', text }))
      await changes.disableFamily(accounts);
  };
  const { primaryTotal, indexContractExpirations } = useFunds();
  const funds = { brokers: accounts, initialPrimaryMargin: primaryTotal, indexContractExpirations };
  const enabled = accounts.filter(takesPart).length;
  return (
    <Stack direction="row" sx={{ alignItems: 'center', flexWrap: 'wrap', gap: 1 }}>
      <Typography component="h2" variant="h6">
        Broker List
      </Typography>
      <Typography color="textSecondary" sx={{ flex: 1 }}>
        (Active Broker: {enabled})
      </Typography>
      <Tool title="Calculate Secondary Broker Multiplier" onClick={() => setCalculating(true)}>
        <Calculate fontSize="small" />
      </Tool>
      {enabled > 1 && (
        <Tool title="Auto Multipliers for All Enabled Brokers" onClick={() => setBulkOpen(true)}>
          <AutoFixHigh fontSize="small" />
        </Tool>
      )}
      <Button variant="contained" onClick={onCreate}>
        Create Broker
      </Button>
      <Tool title="Enable all broker" onClick={changes.enableAll}>
        <PlayArrow color="success" />
      </Tool>
      <Tool title="Disable all broker" onClick={disableFamily}>
        <Stop color="error" />
      </Tool>
      <TradingMultiplierCalc
        {...funds}
        initialSecondaryMargin={0}
        calcModalOpen={isCalculating}
        setCalcModalOpen={setCalculating}
      />
      <BulkMultiplierModal
        {...funds}
        open={isBulkOpen}
        onClose={() => setBulkOpen(false)}
        onSave={changes.saveMultipliers}
      />
      {question}
    </Stack>
  );
};

const isFieldAction = (choice: Question | FieldAction): choice is FieldAction => choice in accountFields;

/** The user's broker accounts, and all that is done to them. */
export const Broker = () => {
  const { accounts, primary, handleBrokerReorder } = useAccountList();
  const { watched, supportDialog } = useFailureWatch();
  const changes = useAccountChanges(watched);
  const { openForm, logInAgain, isLoggingIn, credentialDialogs } = useCredentials(watched);
  const { exitUnlessStopped } = useSafeExit();
  const [chosen, setChosen] = useState<{ account: BrokerAccount; choice: Question | FieldAction }>();
  const onClose = () => setChosen((open) => (open === chosen ? undefined : open));

  const rows = accounts.map((account) => ({
    account,
    isPrimary: account === primary,
    isOnlyAccount: accounts.length === 1,
    isLoggingIn,
    onChoose: (choice: Question | FieldAction) => setChosen({ account, choice }),
    onEdit: () => openForm(account),
    onExitAll: () => exitUnlessStopped(account),
  }));

  return (
    // As high as the drawer, so that only the table scrolls.
    <Stack sx={{ p: 2, gap: 1.5, height: 'calc(100vh - 50px)' }}>
      <Toolbar accounts={accounts} changes={changes} onCreate={() => openForm()} />
      {rows.length > 0 ? <BrokerTable rows={rows} onReorder={handleBrokerReorder} /> : <NoDataFound />}
      {chosen &&
        (isFieldAction(chosen.choice) ? (
          <BrokerFieldDialog
            account={chosen.account}
            accounts={accounts}
            action={chosen.choice}
            onSave={changes.change}
            onClose={onClose}
          />
        ) : (
          <Confirmation
            account={chosen.account}
            question={chosen.choice}
            {...{ changes, logInAgain, isLoggingIn, onClose }}
          />
        ))}
      {credentialDialogs}
      {supportDialog}
    </Stack>
  );
};
