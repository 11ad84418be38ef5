import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { readQuote } from '../../marketdata';
import { findNearestMultiple } from '../../model';
import { useInstrumentStoreContext, useOrderStoreContext, useWhenChanged } from '../../model/page';
import { type PremiumRule, readNumber } from '../../rules';
import { netPremium } from '../../rules/page';
import { useLotRounding } from '../fields/LotsField';
import { addRowError, addRuleError } from './premiumChecks';
import {
  blankFields,
  changedRow,
  formOfRule,
  type LegRow,
  lotOfRow,
  type PremiumFields,
  renumbered,
  ruleOfForm,
} from './premiumDrafts';
import type { PremiumScreen } from './premiumScreens';
import { useAtmStrikeOf, useResolvedRows } from './useResolvedRows';

/** The rule that the list hands to the form, to begin a new one from it. */
export interface Clone {
  rule: PremiumRule | null;
  setRule: (rule: PremiumRule | null) => void;
}

/** The legs of a form. They return to the default leg when the header changes. */
const useLegRows = (screen: PremiumScreen) => {
  const {
    instrumentName,
    instrumentExpiry,
    indexContractExpirations: contracts,
  } = useInstrumentStoreContext();
  const { orderQuantity } = useOrderStoreContext();
  const defaultRows = (): LegRow[] => [
    {
      ...screen.defaultLeg,
      ...(screen.sizedBy === 'quantity' && { qty: String(orderQuantity) }),
      instrumentName,
      instrumentExpiry,
    },
  ];
  const [drafts, setRows] = useState(defaultRows);
  const [rowError, setRowError] = useState<string>();
  const atmStrikeOf = useAtmStrikeOf(screen);
  const resetRows = () => setRows(defaultRows());
  useWhenChanged([instrumentName, instrumentExpiry], resetRows);

  return {
    rows: useResolvedRows(drafts, atmStrikeOf),
    drafts,
    rowError,
    contracts,
    underlying: instrumentName,
    atmStrikeOf,
    setRows,
    resetRows,
    updateLeg: (id: string, change: Partial<LegRow>) =>
      setRows((rows) =>
        rows.map((row) => (row.id === id ? changedRow(row, change, contracts, atmStrikeOf) : row)),
      ),
    addRow: (row: LegRow) => {
      const error = addRowError(screen, row);
      setRowError(error);
      if (!error && row.id === drafts.at(-1)?.id) setRows(renumbered([...drafts, row]));
    },
    deleteRow: (id: string) => {
      if (drafts.length > 1) setRows(renumbered(drafts.filter((row) => row.id !== id)));
    },
  };
};

export const usePremiumForm = (screen: PremiumScreen, clone?: Clone) => {
  const cache = useQueryClient();
  const legs = useLegRows(screen);
  const { drafts, contracts, setRows } = legs;
  const [fields, setFields] = useState(blankFields);
  const rows = legs.rows.map((row) => (row.ratioOf ? { ...row, ratio: fields[row.ratioOf] } : row));
  const [formError, setFormError] = useState<string>();
  const edit = (change: Partial<PremiumFields>) => setFields((present) => ({ ...present, ...change }));

  // As many units would be another number of lots of the next underlying. An empty field becomes one lot.
  useWhenChanged([legs.underlying], () => {
    if (screen.sizedBy === 'quantity') edit({ multiplier: '' });
  });
  useWhenChanged([clone?.rule], () => {
    if (!clone?.rule) return;
    const form = formOfRule(clone.rule, contracts);
    setRows(form.rows);
    setFields(form.fields);
    clone.setRule(null);
  });

  const lot = screen.sizedBy === 'quantity' ? lotOfRow(contracts, rows[0]!) : 0;
  useLotRounding([drafts, lot], () => {
    if (lot)
      setRows(
        drafts.map((row) => ({
          ...row,
          qty: findNearestMultiple(cache, Number(row.qty), lotOfRow(contracts, row)),
        })),
      );
  });
  useLotRounding([fields.multiplier, lot], () => {
    // A text that is no quantity stays as it was typed, and is refused when the rule is added.
    const quantity = readNumber(fields.multiplier) ?? 0;
    if (lot && quantity >= 0) edit({ multiplier: String(findNearestMultiple(cache, quantity, lot)) });
  });

  return {
    ...legs,
    rows,
    fields,
    formError,
    edit,
    addRule: () => {
      const premium = netPremium(rows, ({ instrumentId }) => readQuote(cache, instrumentId));
      const error = addRuleError(screen, { rows, fields }, premium);
      setFormError(error);
      if (error) return;
      screen.kind.list.add(cache, ruleOfForm(screen, { rows, fields }, premium, contracts));
      legs.resetRows();
      edit({ entryPrice: '', stopLoss: '', target: '', bookProfit: false });
    },
  };
};

export type PremiumFormState = ReturnType<typeof usePremiumForm>;
