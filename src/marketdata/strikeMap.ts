import { useEffect, useEffectEvent, useMemo } from 'react';
import {
  buildRollingStrikeList,
  type ChainStrike,
  type InstrumentData,
  type InstrumentId,
  InstrumentIntervals,
  type InstrumentList,
  isoToXtsTradingSymbolData,
  type OptionType,
} from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { isAtmOld } from './atm/atmMove';
import { feedIndexIds } from './feedIds';
import { nearestStrike } from './nearestStrike';
import { useOfQuotes } from './priceHooks';

/** The options of every broker, as the instrument files give them. */
export type BrokerInstruments = Omit<InstrumentData, 'indexContractExpirations'>;

/** The contract whose option chain is shown, and the lists in which its options are found. */
export interface SelectedChain extends BrokerInstruments {
  instrumentName: string;
  instrumentExpiry: string;
  /** Rows on each side of the ATM strike. */
  displayRowMultiplier: number;
}

/** An option of the selected contract, in the same form for all brokers. */
export interface ListedOption {
  strike: number;
  type: string;
  id: InstrumentId;
}

/** How many strikes below and above the middle a map reaches. */
export type Reach = Record<OptionType, { below: number; above: number }>;

/** How one broker's list is turned into a strike map. */
export interface StrikeSource<Instrument> {
  list: (instruments: BrokerInstruments) => InstrumentList<Instrument>;
  option: (row: Instrument) => ListedOption;
  reach: Reach;
}

/** Options by strike and type, such as "24500CE". */
export type StrikeMap = Map<string, InstrumentId>;

interface MappedStrikes {
  middle: number;
  interval: number;
  reach: Reach;
  /** What the option chain shows: an order there needs the option's price, however deep it is in the money. */
  shown: readonly ChainStrike[];
}

/** The options around a strike and those that are shown, in the order of the list. */
export const strikesAround = (
  options: readonly ListedOption[],
  { middle, interval, reach, shown }: MappedStrikes,
): StrikeMap => {
  const onScreen = new Set(shown.map(({ strike, derivativeType }) => strike + derivativeType));
  return new Map(
    options.flatMap(({ strike, type, id }) => {
      const range = reach[type as OptionType];
      const isNear =
        range && strike >= middle - range.below * interval && strike <= middle + range.above * interval;
      return strike && (isNear || onScreen.has(strike + type)) ? [[strike + type, id] as const] : [];
    }),
  );
};

/** Keeps the known map when the new one holds the same in the same order, so that no feed subscribes again. */
export const keepIfSame = (known: StrikeMap, next: StrikeMap): StrikeMap =>
  JSON.stringify([...known]) === JSON.stringify([...next]) ? known : next;

/** The id of the option of a type at a strike. If several are listed, the last one counts. */
export const optionAt = (options: readonly ListedOption[], strike: number, type: OptionType) =>
  options.findLast((option) => option.strike === strike && option.type === type)?.id;

/**
 * Keeps the ATM strike of the selected contract in the store, with the strike nearest the index at which it was found.
 * After a gap, the options' last prices give the old ATM strike once more, or one beside it: that is not found anew.
 */
export const useAtmStrike = (atm: number | undefined, initialAtm: number): void => {
  const { instrumentName, instrumentExpiry, atmPrice, initialAtmPrice, setAtmPrice, setInitialAtmPrice } =
    useInstrumentStoreContext();
  const take = useEffectEvent((strike: number) => {
    if (strike === atmPrice) return;
    // The ATM strike moves with the index, however far from it the contract's future lies.
    const expected = atmPrice && initialAtmPrice + strike - atmPrice;
    setAtmPrice(strike);
    setInitialAtmPrice(isAtmOld(expected, initialAtm, instrumentName) ? expected : initialAtm);
  });
  useEffect(() => {
    if (atm && instrumentExpiry && instrumentName) take(atm);
  }, [atm, instrumentExpiry, instrumentName]);
};

/**
 * Keeps the strike map and the ATM strike of the selected contract in the instrument store. The ATM strike is
 * the one nearest the spot, corrected by what its call costs more than its put.
 */
export const useStrikeMap = <Instrument>(source: StrikeSource<Instrument>, chain: SelectedChain): void => {
  const { instrumentName: underlying, instrumentExpiry: expiry, displayRowMultiplier } = chain;
  const { thirdPartyBroker, strategyGroup, atmPrice, setStrikePriceMapper } = useInstrumentStoreContext();
  const interval = InstrumentIntervals[underlying] ?? 0;
  const spotId = feedIndexIds(thirdPartyBroker)[underlying] ?? '';
  const initialAtm = useOfQuotes([spotId], (spot) => (spot && nearestStrike(spot, interval)) || 0);

  const list = source.list(chain);
  const options = useMemo(
    () => list.ofContract(underlying, isoToXtsTradingSymbolData(expiry)).map(source.option),
    [list, source, underlying, expiry],
  );
  const atmIds = (['CE', 'PE'] as const).map((type) => optionAt(options, initialAtm, type) ?? '');
  const atm = useOfQuotes(atmIds, (call, put) =>
    call && put ? nearestStrike(initialAtm + call - put, interval) : undefined,
  );

  useAtmStrike(atm, initialAtm);

  const shown = useMemo(
    () =>
      buildRollingStrikeList(atmPrice || undefined, underlying, displayRowMultiplier, strategyGroup)
        .strikeArr,
    [atmPrice, underlying, displayRowMultiplier, strategyGroup],
  );
  useEffect(() => {
    if (!initialAtm) return;
    const strikes = strikesAround(options, { middle: initialAtm, interval, reach: source.reach, shown });
    if (strikes.size === 0) return;
    setStrikePriceMapper((known) => keepIfSame(known, strikes));
  }, [initialAtm, interval, options, source, shown, setStrikePriceMapper]);
};
