import { createContext, type ReactNode } from 'react';
import { type Setters, useStoreValues } from '../model/page';

interface PriceRuleForm {
  cePriceCheck: string;
  pePriceCheck: string;
  diffType: string;
  priceDiff: string;
  cePriceAction: string;
  pePriceAction: string;
}

const PriceRulesContext = createContext<(PriceRuleForm & Setters<PriceRuleForm>) | null>(null);

/** Holds the values of the price rules form. */
export const PriceRulesProvider = ({ children }: { children: ReactNode }) => {
  const form = useStoreValues<PriceRuleForm>(() => ({
    cePriceCheck: '',
    pePriceCheck: '',
    diffType: 'Net',
    priceDiff: '',
    cePriceAction: '',
    pePriceAction: '',
  }));
  return <PriceRulesContext value={form}>{children}</PriceRulesContext>;
};
