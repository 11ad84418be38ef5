import { useEffect, useMemo } from 'react';
import {
  buildRollingStrikeList,
  chunkArray,
  hedgeStrikeOf,
  InstrumentIntervals,
  isoToXtsTradingSymbolData,
  MAX_CHUNK_SIZE,
  setting,
} from '../../model';
import { useInstrumentStoreContext, useOrderStoreContext, usePositionStories } from '../../model/page';
import { useUserSettings } from '../../shell/account/page';
import { useMultiBrokerInstrumentQuote } from '../indexQuotes';
import { nearestStrike } from '../nearestStrike';
import type { XtsInstrumentRef } from '../records';
import { keepIfSame, optionAt, type SelectedChain, strikesAround, useAtmStrike } from '../strikeMap';
import { useInstrumentTokenStoreContext } from '../tokenStore';
import { unsubscribedLegs, unsubscribedStrikes, XTS_REACH, xtsOption } from './chain';
import { refOfInstrument } from './instrumentRefs';
import { useFetchedInstrumentQuote } from './quotes';
import { useLoginAgain } from './session';
import { useSubscribeOptionContracts } from './subscriptions';

/**
 * Keeps the strike map of an XTS primary account. An XTS server sends only what the session has subscribed, so this
 * hook also subscribes the option chain and the legs of the open positions.
 */
export const useOptionInstruments = ({
  instrumentName: underlying,
  instrumentExpiry: expiry,
  displayRowMultiplier,
  weeklyInstruments,
}: SelectedChain): void => {
  const { thirdPartyBroker, strategyGroup, strikePriceMapper, setStrikePriceMapper } =
    useInstrumentStoreContext();
  const { subScribedInstruments } = useInstrumentTokenStoreContext();
  const { instrumentQuote: spot } = useMultiBrokerInstrumentQuote(thirdPartyBroker, underlying);
  const interval = InstrumentIntervals[underlying] ?? 0;
  const initialAtm = (spot && nearestStrike(spot, interval)) || 0;

  const options = useMemo(
    () => weeklyInstruments.ofContract(underlying, isoToXtsTradingSymbolData(expiry)).map(xtsOption),
    [weeklyInstruments, underlying, expiry],
  );
  const callId = Number(optionAt(options, initialAtm, 'CE') ?? 0);
  const putId = Number(optionAt(options, initialAtm, 'PE') ?? 0);
  const { quote: call } = useFetchedInstrumentQuote(callId, underlying);
  const { quote: put } = useFetchedInstrumentQuote(putId, underlying);
  // Where one of the two has not traded, the other says nothing.
  const correction = call && put ? call - put : 0;
  const atm =
    call === undefined || put === undefined ? undefined : nearestStrike(initialAtm + correction, interval);

  const shown = useMemo(
    () => buildRollingStrikeList(atm, underlying, displayRowMultiplier, strategyGroup).strikeArr,
    [atm, underlying, displayRowMultiplier, strategyGroup],
  );
  const { hedgeFlag, hedgeDistance: distance } = useOrderStoreContext();
  const { data: settings } = useUserSettings();
  /** Paper orders are booked at the option's price, so hedges need one too, and may lie beyond what the chain shows. */
  const priced = useMemo(() => {
    if (!hedgeFlag || !setting(settings, 'isPaperMode')) return shown;
    const hedges = shown.map(({ strike, derivativeType }) => ({
      strike: hedgeStrikeOf({ settings, underlying, distance }, derivativeType, strike),
      derivativeType,
    }));
    return [...shown, ...hedges];
  }, [shown, hedgeFlag, distance, settings, underlying]);
  const strikes = useMemo(
    () => strikesAround(options, { middle: atm ?? Number.NaN, interval, reach: XTS_REACH, shown }),
    [options, atm, interval, shown],
  );
  const chain = useMemo(
    () => unsubscribedStrikes(priced, strikes, underlying, subScribedInstruments),
    [priced, strikes, underlying, subScribedInstruments],
  );

  const atmLegs = options
    .filter(({ strike }) => strike === initialAtm)
    .map(({ id }) => refOfInstrument(Number(id), underlying));
  useSubscribeOptionContracts(atmLegs, true, false);
  useSlots(chain, false);
  useSlots(useUnsubscribedLegs(), true);

  useAtmStrike(atm, initialAtm);

  // While the whole chain is subscribed, the map stays as it is, unless it lacks a strike that is shown.
  const hasNewStrikes =
    chain.length > 0 ||
    shown.some(
      ({ strike, derivativeType: type }) =>
        strikes.has(strike + type) && !strikePriceMapper.has(strike + type),
    );
  useEffect(() => {
    if (!initialAtm || !hasNewStrikes || strikes.size === 0) return;
    setStrikePriceMapper((known) => keepIfSame(known, strikes));
  }, [initialAtm, hasNewStrikes, strikes, setStrikePriceMapper]);

  const loginAgain = useLoginAgain();
  useEffect(() => {
    // Another contract begins with a new session, which has all its subscriptions left.
    if (underlying && expiry) void loginAgain();
  }, [underlying, expiry, loginAgain]);
};

const useUnsubscribedLegs = (): XtsInstrumentRef[] => {
  const { primaryBroker, customStrikePriceMapper } = useInstrumentStoreContext();
  const { positionInstruments } = useInstrumentTokenStoreContext();
  const { data: story } = usePositionStories(primaryBroker.id);
  return useMemo(
    () => unsubscribedLegs(story?.data ?? [], customStrikePriceMapper, positionInstruments),
    [story, customStrikePriceMapper, positionInstruments],
  );
};

/** Subscribes the first five requests' worth of a list; the rest follows when those have left the list. */
const useSlots = (instruments: XtsInstrumentRef[], isPosition: boolean): void => {
  const [first = [], second = [], third = [], fourth = [], fifth = []] = chunkArray(
    instruments,
    MAX_CHUNK_SIZE,
  );
  useSubscribeOptionContracts(first, true, isPosition);
  useSubscribeOptionContracts(second, true, isPosition);
  useSubscribeOptionContracts(third, true, isPosition);
  useSubscribeOptionContracts(fourth, true, isPosition);
  useSubscribeOptionContracts(fifth, true, isPosition);
};
