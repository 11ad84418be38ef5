import type { QueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import {
  accountLabel,
  type BrokerAccount,
  brokerAccountsKey,
  type NoticeVariant,
  primaryBrokerKey,
  setting,
  takesPart,
  userSettingsKey,
} from '../../model';

export const accountsOf = (cache: QueryClient): BrokerAccount[] =>
  cache.getQueryData(brokerAccountsKey)?.data ?? [];

/** The account as the page knows it now: its session and its multipliers change. */
export const accountById = (cache: QueryClient, accountId: number): BrokerAccount | undefined =>
  accountsOf(cache).find(({ id }) => Number(id) === accountId);

/** The accounts that copy the primary, in the order of the list. */
export const familyAccounts = (cache: QueryClient, primaryId: number | undefined): BrokerAccount[] =>
  accountsOf(cache).filter((account) => takesPart(account) && account.id !== primaryId);

export const isTradingOnPaper = (cache: QueryClient): boolean =>
  setting(cache.getQueryData(userSettingsKey), 'isPaperMode') ||
  Boolean(cache.getQueryData(primaryBrokerKey)?.isPaperTrade);

export const tellAbout = (account: BrokerAccount, variant: NoticeVariant, notice: string): void =>
  void enqueueSnackbar(notice, { variant, brokerId: accountLabel(account) });
