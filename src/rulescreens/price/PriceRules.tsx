import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useState } from 'react';
import { getOpenOptionPositions, type PriceRuleRow } from '../../model';
import {
  initialPriceRule,
  useInstrumentStoreContext,
  useOrderStoreContext,
  usePositionStories,
} from '../../model/page';
import { PRICE_OPTIONS } from '../../rules';
import {
  addPriceRule,
  deletePriceRule,
  isDifferenceRow,
  numberedRows,
  passedLevelRefusal,
  selectedShorts,
  selectionOf,
  useRulesDesc,
  validatePriceRule,
} from '../../rules/page';
import { FormError, RuleRows } from '../fields/RuleRow';
import { PriceRow } from './PriceRow';
import { handlePriceRuleChange, type RowShorts, strikeRefusal } from './priceRows';

/** Sets the rules that move sold options by their own prices. The rows live in the order store. */
export const PriceRules = () => {
  const cache = useQueryClient();
  const { primaryBroker, instrumentName, instrumentExpiry, indexContractExpirations } =
    useInstrumentStoreContext();
  const { priceRules: rows, setPriceRules: setRows } = useOrderStoreContext();
  const { data: descriptions = [] } = useRulesDesc();
  const positions = usePositionStories(primaryBroker.id).data?.data ?? [];
  const [error, setError] = useState<string>();

  const shortsOf = (row: PriceRuleRow): RowShorts => {
    const underlying = row.instrumentName || instrumentName;
    const expiry = indexContractExpirations[underlying]?.[0]?.expiry ?? instrumentExpiry;
    return { ...getOpenOptionPositions(positions, underlying, expiry, true), underlying };
  };
  const change = (row: PriceRuleRow, values: Partial<PriceRuleRow>) => {
    const refusal = strikeRefusal(row, values, rows, descriptions);
    if (refusal) enqueueSnackbar(refusal, { variant: 'warning' });
    else
      setRows(rows.map((each) => (each === row ? handlePriceRuleChange(row, values, shortsOf(row)) : each)));
  };
  const submitPriceRule = (row: PriceRuleRow) => {
    const complaint =
      validatePriceRule(row, selectedShorts(positions, selectionOf(cache))) ??
      passedLevelRefusal(row, { cache, positions });
    setError(complaint);
    if (complaint) return;
    // Storing may remove other rows, so the change below starts from the rows as they are by then.
    const saved = addPriceRule(row, { cache, positions, setRows });
    if (!saved) return;
    const isIt = (each: PriceRuleRow) => (isDifferenceRow(row) ? each.id === row.id : !isDifferenceRow(each));
    const appended =
      row === rows.at(-1) ? [{ ...initialPriceRule, selectedRollingOption: PRICE_OPTIONS.DIFFERENCE }] : [];
    setRows((present) =>
      numberedRows([...present.map((each) => (isIt(each) ? saved : each)), ...appended], saved),
    );
  };
  const remove = (row: PriceRuleRow) => {
    deletePriceRule(row, cache);
    setRows(
      numberedRows(
        rows.filter((each) => each !== row),
        initialPriceRule,
      ),
    );
  };

  return (
    <>
      <RuleRows>
        {rows.map((row) => (
          <PriceRow
            key={row.id}
            row={row}
            shorts={shortsOf(row)}
            isDifferenceOnly={rows.some((each) => each !== row && !isDifferenceRow(each))}
            onChange={(values) => change(row, values)}
            onAdd={() => submitPriceRule(row)}
            onDelete={() => remove(row)}
          />
        ))}
      </RuleRows>
      <FormError>{error}</FormError>
    </>
  );
};
