import { useMutation, useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { type BrokerAccount, positionsStoryKey } from '../../model';
import { useInstrumentStoreContext, useOrderStoreContext } from '../../model/page';
import { useOrderLatency } from '../flows/orderLatency';
import { bulkActionMutationKey } from '../keys';
import type { OrderTicket } from '../records';
import { addAll, exitAllPositions, matchPositions, runBatch } from './bulkActions';

interface BulkInput extends Pick<OrderTicket, 'logContext' | 'exitId'> {
  /** Leave out the positions that the screen hides. */
  isFilterPositions?: boolean;
  /** The quantity is a fraction of each position (default), else a number of units. */
  isPercentage?: boolean;
}

interface ExitInput extends BulkInput {
  exitQty?: number;
  /** Exit this account alone. */
  forExitPositionBroker?: BrokerAccount;
}

interface ExitAllInput extends ExitInput {
  actionFilter?: string;
  onlyBuySell?: string;
  isExitSecondary?: boolean;
}

interface AddInput extends BulkInput {
  addQty?: number;
}

/** Parts that every bulk action takes from the page. */
const useBulkSurroundings = () => {
  const cache = useQueryClient();
  const { setTimestamp } = useOrderLatency();
  const { primaryBroker } = useInstrumentStoreContext();
  const { instrumentFilters, expiryFilters } = useOrderStoreContext();
  return { cache, setTimestamp, primaryBroker, filters: { instrumentFilters, expiryFilters } };
};

type BulkSurroundings = ReturnType<typeof useBulkSurroundings>;

const actionOf = (
  { cache, setTimestamp, primaryBroker, filters }: BulkSurroundings,
  { logContext, exitId, isFilterPositions, isPercentage = true }: BulkInput,
  quantity = 1,
  only?: BrokerAccount,
) => ({
  cache,
  setTimestamp,
  account: only ?? primaryBroker,
  isSingleOrder: only !== undefined,
  filters: isFilterPositions ? filters : undefined,
  logContext,
  exitId,
  quantity: Number(quantity),
  isPercentage,
});

/** Whether the account's positions are there to act on; says so when they are not. */
const isLoaded = ({ cache, account }: ReturnType<typeof actionOf>, complaint: string): boolean => {
  if (cache.getQueryData(positionsStoryKey(account.id))) return true;
  enqueueSnackbar(complaint, { variant: 'error' });
  return false;
};

export const useExitAllPositions = () => {
  const page = useBulkSurroundings();
  return useMutation({
    mutationKey: bulkActionMutationKey('exitAll'),
    mutationFn: async (input: ExitAllInput) => {
      const action = actionOf(page, input, input.exitQty, input.forExitPositionBroker);
      if (!isLoaded(action, 'Exit all positions failed.')) return '';
      const { actionFilter, onlyBuySell, isExitSecondary } = input;
      const choice = { actionFilter, onlyBuySell, isExitSecondary };
      return (await exitAllPositions({ ...action, ...choice })) ?? '';
    },
  });
};

export const useAddAllPositions = () => {
  const page = useBulkSurroundings();
  return useMutation({
    mutationKey: bulkActionMutationKey('addAll'),
    mutationFn: async (input: AddInput & { actionFilter?: string }) => {
      const action = actionOf(page, input, input.addQty);
      if (!isLoaded(action, 'Add positions failed.')) return '';
      return (await addAll({ ...action, actionFilter: input.actionFilter })) ?? '';
    },
  });
};

/** Exits or adds to the chosen rows of the positions grid, or all of them when none is chosen. */
export const useExitAddSelectedPosition = () => {
  const page = useBulkSurroundings();
  const exit = useMutation({
    mutationKey: bulkActionMutationKey('exitAllOrSelected'),
    mutationFn: async (input: ExitInput & { tradingSymbols?: string[] }) => {
      const batch = actionOf(page, input, input.exitQty, input.forExitPositionBroker);
      if (!isLoaded(batch, 'Exit all positions failed.')) return '';
      return runBatch({ ...batch, action: 'exit', tradingSymbols: input.tradingSymbols });
    },
  });
  const add = useMutation({
    mutationKey: bulkActionMutationKey('addAllOrSelected'),
    mutationFn: async (input: AddInput & { tradingSymbols?: string[] }) => {
      const batch = actionOf(page, input, input.addQty);
      if (!isLoaded(batch, 'Add positions failed.')) return '';
      return runBatch({ ...batch, action: 'add', tradingSymbols: input.tradingSymbols });
    },
  });
  return { exit, add };
};

interface MatchInput extends Pick<OrderTicket, 'logContext'> {
  targetQty: number;
  /** All positions when none is named. */
  tradingSymbols?: string[];
}

export const useMatchPositions = () => {
  const { filters, ...page } = useBulkSurroundings();
  return useMutation({
    mutationKey: bulkActionMutationKey('matchPositions'),
    mutationFn: (input: MatchInput) =>
      matchPositions({ ...page, ...input, account: page.primaryBroker, filters }),
  });
};
