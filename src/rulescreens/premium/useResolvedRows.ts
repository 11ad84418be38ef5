import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { type AtmValues, atmValuesKey } from '../../marketdata';
import { usePriceLegs } from '../../marketdata/page';
import { type InstrumentId, noop, type TradingSymbol } from '../../model';
import { useInstrumentStoreContext, useWhenChanged } from '../../model/page';
import { findAndPrice } from '../../rules/page';
import { type LegRow, symbolOf } from './premiumDrafts';
import type { PremiumScreen } from './premiumScreens';

const strikesOf = (values: AtmValues) =>
  Object.fromEntries(Object.entries(values).map(([underlying, entry]) => [underlying, entry?.atmPrice]));

/** Answers the ATM strike from which a form counts; 0 while unknown. The form is drawn again only when one moves. */
export const useAtmStrikeOf = ({ sizedBy }: PremiumScreen) => {
  const { instrumentName, atmPrice } = useInstrumentStoreContext();
  const { data: strikes } = useQuery({
    queryKey: atmValuesKey,
    queryFn: noop,
    enabled: false,
    select: strikesOf,
  });
  return (underlying: string): number =>
    underlying === instrumentName && sizedBy !== 'ratio' ? atmPrice : (strikes?.[underlying] ?? 0);
};

/**
 * The rows, each with the option that it names now. The feed is asked for the prices of these options. Their ids are
 * kept by symbol and apart from the rows, so that a look-up that ends late undoes no change.
 */
export const useResolvedRows = (rows: LegRow[], atmStrikeOf: (underlying: string) => number): LegRow[] => {
  const { thirdPartyBroker: brokerKind } = useInstrumentStoreContext();
  const priceLegs = usePriceLegs();
  const [ids, setIds] = useState<ReadonlyMap<TradingSymbol, InstrumentId>>(new Map());
  const symbols = rows.map((row) => symbolOf(row, atmStrikeOf(row.instrumentName)));

  useWhenChanged([symbols.join(), brokerKind], () => {
    void findAndPrice({ brokerKind, priceLegs }, symbols).then((found) =>
      setIds((known) => new Map([...known, ...found])),
    );
  });
  return rows.map((row, place) => {
    const tradingSymbol = symbols[place]!;
    return { ...row, tradingSymbol, instrumentId: ids.get(tradingSymbol) ?? 0 };
  });
};
