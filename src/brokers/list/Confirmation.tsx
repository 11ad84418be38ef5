import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import type { ComponentProps } from 'react';
import { accountLabel, type BrokerAccount, takesPart } from '../../model';
import { endingText, leftOpenText, newPrimaryText } from '../../rules/page';
import { CommonDialog, useBusy } from '../../ui/page';
import { leavingText } from '../login/loginSteps';
import type { AccountChanges } from './useAccountChanges';
import { notifyOperationFailed } from './useAccountList';

export type Question = 'generate' | 'toggle' | 'makePrimary' | 'delete';

type Wording = Pick<
  ComponentProps<typeof CommonDialog>,
  'title' | 'content' | 'confirmLabel' | 'confirmColor'
>;

const wordings: Record<Question, (account: BrokerAccount) => Wording> = {
  generate: () => ({
    title: 'Confirm Token Generation',
    content: 'Are you sure you want to generate token for this broker?',
    confirmLabel: 'Generate',
  }),
  toggle: (account) => {
    const next = takesPart(account) ? 'Disabled' : 'Enabled';
    return {
      title: 'Confirm Family Account Status',
      content: `Are you sure you want to make this broker Family Account ${next}?`,
      confirmLabel: next,
      confirmColor: next === 'Enabled' ? 'primary' : 'error',
    };
  },
  makePrimary: () => ({
    title: 'Confirm Primary Broker',
    content: 'Are you sure you want to make this broker primary?',
    confirmLabel: 'Set Primary',
  }),
  delete: () => ({
    title: 'Confirm Delete',
    content: 'Are you sure you want to delete this broker? This action cannot be undone.',
    confirmLabel: 'Delete',
    confirmColor: 'error',
  }),
};

/** What the trader has to know before he confirms. */
const warnings: Record<
  Question,
  (account: BrokerAccount, cache: QueryClient, isTradedOn: boolean) => string
> = {
  generate: ({ brokerServer }) => leavingText(brokerServer),
  toggle: (account, cache) =>
    takesPart(account) ? leftOpenText(cache, [account]) : leavingText(account.brokerServer),
  makePrimary: (account, cache, isTradedOn) =>
    `${isTradedOn ? '' : endingWithPrimary(cache)} ${newPrimaryText(cache, account)}`,
  delete: (account, cache, isTradedOn) =>
    (isTradedOn && endingWithPrimary(cache)) || leftOpenText(cache, [account]),
};

/** What ends with the primary account. The limits of the MTM, of the ATM straddle and of the family's accounts stay. */
const endingWithPrimary = (cache: QueryClient): string =>
  endingText(cache, ['stopLosses', 'targets', 'rules', 'scheduledExits']);

interface ConfirmationProps {
  question: Question;
  account: BrokerAccount;
  changes: AccountChanges;
  logInAgain: (account: BrokerAccount) => void;
  isLoggingIn: boolean;
  onClose: () => void;
}

/** Asks before something is done to an account, and does it. */
export const Confirmation = ({
  question,
  account,
  changes,
  logInAgain,
  isLoggingIn,
  onClose,
}: ConfirmationProps) => {
  const [isBusy, run] = useBusy();
  const cache = useQueryClient();
  const { content, ...wording } = wordings[question](account);
  const warning = warnings[question](account, cache, changes.isTradedOn(account)).trim();

  const toggleFamilyAccountStatus = async () => {
    const copyTradeStatus = takesPart(account) ? 0 : 1;
    if (!(await changes.change({ id: account.id, copyTradeStatus }))) notifyOperationFailed();
    else if (copyTradeStatus === 1) logInAgain(account);
  };

  const confirm = async () => {
    if (question === 'generate') logInAgain(account);
    else if (question === 'toggle') await toggleFamilyAccountStatus();
    else if (question === 'makePrimary') await changes.confirmMakePrimaryBroker(account);
    else if (!(await changes.confirmDeleteBroker(account))) return;
    onClose();
  };

  return (
    <CommonDialog
      open
      maxWidth="xs"
      {...wording}
      content={`${content} ${warning}`.trim()}
      subject={accountLabel(account)}
      isPending={isBusy || (isLoggingIn && (question === 'generate' || question === 'toggle'))}
      onConfirm={() => void run(confirm)}
      onClose={onClose}
    />
  );
};
