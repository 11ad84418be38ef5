import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useRef, useState } from 'react';
import { feedIndexIds } from '../../marketdata';
import { getOpenStrangle, useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import { isUpdatedRollingKey, type RollingRuleRow } from '../../rules';
import {
  addRollingRule,
  deleteRule,
  numberedRows,
  rollingMarketOf,
  strikeKeyOf,
  useIsResetRules,
  useIsUpdateRolling,
  useRollingFormRules,
  useRulesDesc,
  validateForm,
} from '../../rules/page';
import { FormError, RuleRows } from '../fields/RuleRow';
import { RollingRow } from './RollingRow';
import {
  followRules,
  followSelected,
  freshRow,
  initialRollingRule,
  rowAfter,
  rowsOfRules,
  underlyingOf,
} from './rollingRows';
import { type RowPlace, refusalOf, updateRollingRuleField } from './rowConflicts';

/** The strikes of the selected contract at which both the call and the put are sold. A hook. */
const useOpenStraddles = (): string[] => {
  const { cePositions, pePositions } = getOpenStrangle(true);
  return cePositions
    .filter((call) => pePositions.some((put) => put.strikePrice === call.strikePrice))
    .map((call) => strikeKeyOf(call.strikePrice, call.instrumentName));
};

/** The rows of the form, which follow the changes that engines make to the stored rules. */
const useRollingRows = (selected: string) => {
  const cache = useQueryClient();
  const stored = rowsOfRules(useRollingFormRules());
  const { data: isReset } = useIsResetRules();
  const { data: isUpdated } = useIsUpdateRolling();
  const [rows, setRows] = useState(() => numberedRows(stored, freshRow(selected)));
  const followed = useRef(stored);

  useWhenChanged([JSON.stringify(stored), isUpdated], () => {
    const before = followed.current;
    followed.current = stored;
    setRows((present) => numberedRows(followRules(present, before, stored), freshRow(selected)));
    if (isUpdated) cache.setQueryData(isUpdatedRollingKey, false);
  });
  useWhenChanged([isReset], () => {
    if (isReset) setRows([freshRow(selected)]);
  });
  return [rows.map((row) => followSelected(row, selected)), setRows] as const;
};

/** Sets the rules that roll positions when their underlying leaves a band. */
export const RollingRules = ({ isAnyPriceRuleActive }: { isAnyPriceRuleActive: boolean }) => {
  const cache = useQueryClient();
  const { instrumentName: selected, thirdPartyBroker } = useInstrumentStoreContext();
  const { data: descriptions = [] } = useRulesDesc();
  const straddles = useOpenStraddles();
  const [rows, setRows] = useRollingRows(selected);
  const [error, setError] = useState<string>();

  const withRow = (row: RollingRuleRow) => rows.map((each) => (each.id === row.id ? row : each));
  const listsOf = (row: RollingRuleRow) => {
    const underlying = underlyingOf(row, selected);
    return { cache, underlying, indexId: feedIndexIds(thirdPartyBroker)[underlying]! };
  };
  const change = (place: RowPlace, values: Partial<RollingRuleRow>) => {
    const refusal = refusalOf(place, values, { descriptions, straddles });
    if (refusal) enqueueSnackbar(refusal, { variant: 'warning' });
    else setRows(withRow(updateRollingRuleField(place, values)));
  };
  const submitRollingRuleRow = (row: RollingRuleRow) => {
    const lists = listsOf(row);
    const complaint = validateForm(row, rollingMarketOf(lists));
    setError(complaint);
    if (complaint || !addRollingRule(row, lists)) return;
    const saved = { ...row, istrumentName: lists.underlying, isDisabled: true };
    const next = withRow(saved);
    setRows(row === rows.at(-1) ? numberedRows([...next, rowAfter(saved, next)], saved) : next);
  };
  const remove = (row: RollingRuleRow) => {
    if (row.isDisabled) deleteRule(row, listsOf(row));
    setRows(
      numberedRows(
        rows.filter((each) => each !== row),
        initialRollingRule,
      ),
    );
    setError(undefined);
  };

  return (
    <>
      <RuleRows>
        {rows.map((row) => {
          const place = { row, others: rows.filter((each) => each !== row), selected };
          return (
            <RollingRow
              key={row.id}
              place={place}
              straddles={straddles}
              isLocked={isAnyPriceRuleActive}
              onChange={(values) => change(place, values)}
              onAdd={() => submitRollingRuleRow(row)}
              onDelete={() => remove(row)}
            />
          );
        })}
      </RuleRows>
      <FormError>{error}</FormError>
    </>
  );
};
