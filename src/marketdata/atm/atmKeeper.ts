import type { QueryClient } from '@tanstack/react-query';
import {
  type BrokersAlias,
  endOfLastDay,
  InstrumentIntervals,
  indexContractExpirationsKey,
  isoToXtsTradingSymbolData,
  now,
} from '../../model';
import { atmValuesKey, quoteKey } from '../keys';
import { nearestStrike } from '../nearestStrike';
import type { AtmValues, InstrumentId, InstrumentToSubscribe } from '../records';
import { AtmMove } from './atmMove';
import {
  enterStrike,
  followQuotes,
  type StrikeLegs,
  takeAtmLegs,
  type WantedStrike,
} from './decideAtmValues';

/** What the keeper asks of the page. */
interface AtmSurroundings {
  /** The kind of the broker whose feed runs. */
  brokerKind: BrokersAlias;
  /** The id of an option at a kind of broker; 0 or undefined if that broker does not list it. */
  getExchangeId: (tradingSymbol: string, brokerKind: BrokersAlias) => Promise<InstrumentId | undefined>;
  /** Has the legs priced by the feed. */
  priceLegs: (legs: InstrumentToSubscribe[]) => void;
}

interface SpotTick {
  instrumentId: InstrumentId;
  spotPrice: number;
}

const LOOK_AGAIN_MS = 50;

/** Keeps the ATM picture of every underlying in step with the quote cache. */
export class AtmKeeper {
  #surroundings: AtmSurroundings | undefined;
  #isDue = false;
  #latestTick = new Map<string, SpotTick>();
  #moves = new Map<string, AtmMove>();
  /** By underlying: when the contract ends that its ATM picture shows. */
  #ends = new Map<string, number>();
  #nextLook?: ReturnType<typeof setTimeout>;

  constructor(private readonly cache: QueryClient) {}

  /** Works from now on until the returned function is called. */
  start(surroundings: AtmSurroundings): () => void {
    this.#surroundings = surroundings;
    const stopWatching = this.cache.getQueryCache().subscribe(({ type, query }) => {
      if (type === 'updated' && isQuoteOrPicture(query.queryKey)) this.#followSoon();
    });
    this.#followSoon();
    return () => {
      stopWatching();
      if (this.#surroundings === surroundings) this.#surroundings = undefined;
    };
  }

  /** Takes in the price of an underlying itself. If two calls overlap, the later one counts. */
  async updateAtmValue(underlying: string, tick: SpotTick): Promise<void> {
    this.#latestTick.set(underlying, tick);
    const strike = nearestStrike(tick.spotPrice, InstrumentIntervals[underlying]);
    if (strike === undefined) return;
    const entry = this.#values()[underlying];
    // The instrument lists may have come later than the first prices.
    const areLegsKnown = entry?.ceInitialInstrumentId && entry.peInitialInstrumentId;
    const isOver = now() > (this.#ends.get(underlying) ?? Number.POSITIVE_INFINITY);
    if (entry?.initial_atm_Price === strike && areLegsKnown && !isOver) {
      if (entry.spotPrice !== tick.spotPrice)
        this.#write(underlying, { ...entry, spotPrice: tick.spotPrice });
      return;
    }
    const end = this.#nearestEnd(underlying);
    if (!end) return;

    const expiryDate = isoToXtsTradingSymbolData(end);
    const wanted = { underlying, expiryDate, strike };
    const legs = await this.#findLegs(wanted);
    if (!legs || this.#latestTick.get(underlying) !== tick) return;
    const known = this.#values()[underlying];
    // The ATM legs of a contract that is over are dropped with it.
    const before = known?.expiryDate === expiryDate ? known : undefined;
    this.#ends.set(underlying, end);
    this.#write(underlying, enterStrike(before, tick, wanted, legs));
    this.#surroundings?.priceLegs(
      freshLegs(legs, before?.ceInitialInstrumentId, before?.peInitialInstrumentId),
    );
  }

  /** All prices of one moment are followed together. */
  #followSoon(): void {
    if (this.#isDue) return;
    this.#isDue = true;
    queueMicrotask(() => {
      this.#isDue = false;
      this.#follow();
    });
  }

  #follow(): void {
    const before = this.#values();
    const { values, wanted } = followQuotes(
      before,
      (id) => (id ? this.cache.getQueryData(quoteKey(id)) : undefined),
      (underlying, strike, isOld) => this.#hasSettled(underlying, strike, isOld),
    );
    if (values !== before) this.cache.setQueryData(atmValuesKey, values);
    for (const strike of wanted) void this.#takeAtmLegs(strike);
  }

  /** While a strike has not settled, the keeper looks again by itself, because no price may come meanwhile. */
  #hasSettled(underlying: string, strike: number | undefined, isOld: boolean): boolean {
    const move = this.#moves.get(underlying) ?? new AtmMove();
    this.#moves.set(underlying, move);
    const isOver = move.isOver(strike, isOld);
    if (!isOver) {
      clearTimeout(this.#nextLook);
      this.#nextLook = setTimeout(() => this.#followSoon(), LOOK_AGAIN_MS);
    }
    return isOver;
  }

  async #takeAtmLegs(wanted: WantedStrike): Promise<void> {
    const legs = await this.#findLegs(wanted);
    const entry = this.#values()[wanted.underlying];
    // The ATM strike may have moved on while its legs were looked up.
    if (!legs || entry?.atmPrice !== wanted.strike) return;
    this.#write(wanted.underlying, takeAtmLegs(entry, legs));
    this.#surroundings?.priceLegs(freshLegs(legs, entry.ceInstrumentId, entry.peInstrumentId));
  }

  async #findLegs({ underlying, expiryDate, strike }: WantedStrike): Promise<StrikeLegs | undefined> {
    const surroundings = this.#surroundings;
    if (!surroundings) return undefined;
    const find = async (type: 'CE' | 'PE') => {
      const tradingSymbol = `${underlying} ${expiryDate} ${type} ${strike}`;
      const instrumentId = await surroundings.getExchangeId(tradingSymbol, surroundings.brokerKind);
      return { tradingSymbol, instrumentId: instrumentId || undefined };
    };
    const [ce, pe] = await Promise.all([find('CE'), find('PE')]);
    return { ce, pe };
  }

  /** When the nearest contract ends that is not over yet. */
  #nearestEnd(underlying: string): number | undefined {
    const contracts = this.cache.getQueryData(indexContractExpirationsKey)?.[underlying] ?? [];
    const ends = contracts.map((contract) => endOfLastDay(contract).getTime()).filter((end) => end >= now());
    return ends.length > 0 ? Math.min(...ends) : undefined;
  }

  #values(): AtmValues {
    return this.cache.getQueryData(atmValuesKey) ?? {};
  }

  #write(underlying: string, entry: AtmValues[string]): void {
    this.cache.setQueryData(atmValuesKey, (values) => ({ ...values, [underlying]: entry }));
  }
}

const isQuoteOrPicture = (key: readonly unknown[]): boolean =>
  (key[0] === 'instruments' && key[1] === 'quotes') || key[0] === atmValuesKey[0];

const numberIfOne = (id: InstrumentId): InstrumentId => (Number.isNaN(Number(id)) ? id : Number(id));

/** The legs that were found and have changed. */
const freshLegs = (
  { ce, pe }: StrikeLegs,
  ceBefore: InstrumentId | undefined,
  peBefore: InstrumentId | undefined,
): InstrumentToSubscribe[] =>
  [
    { ...ce, before: ceBefore },
    { ...pe, before: peBefore },
  ].flatMap(({ tradingSymbol, instrumentId, before }) =>
    instrumentId && instrumentId !== before
      ? [{ tradingSymbol, instrumentId: numberIfOne(instrumentId) }]
      : [],
  );
