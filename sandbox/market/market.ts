import { EventEmitter } from 'node:events';
import {
  type BrokersAlias,
  brokerInstrumentMappings,
  type InstrumentId,
  now,
  VIXInstrumentIDs,
} from '../../src/model';
import { type Random, seededRandom } from '../random';
import { type Contract, listContracts } from './contracts';
import { optionPrice } from './pricing';
import { spotsAtStart } from './underlyings';

/** An index or a share, whose value the market moves. */
export interface Spot {
  name: string;
  value: number;
  high: number;
  low: number;
  previousClose: number;
}

const minutesOfDay = (time: Date): number => time.getHours() * 60 + time.getMinutes();

/** The exchanges trade from 09:15 to 15:30 on weekdays, in the time of the machine. */
export const isTradingTime = (time = new Date(now())): boolean =>
  time.getDay() % 6 !== 0 && minutesOfDay(time) >= 9 * 60 + 15 && minutesOfDay(time) < 15 * 60 + 30;

/** Where a push between -0.5 and 0.5 takes a spot. The VIX is drawn back to where it began. */
const walk = ({ name, value }: Spot, push: number): number =>
  name === 'VIX' ? value + push * 0.03 + (spotsAtStart.VIX! - value) * 0.001 : value * (1 + push * 0.0004);

/**
 * The simulated market: spots that walk at random under the seed, and options priced from them. `step` and
 * `setVolatility` move it, and emit `tick`. The event `day` begins a new date.
 */
export class Market extends EventEmitter<{ tick: []; day: [] }> {
  /** By name; India VIX is "VIX". */
  readonly spots: ReadonlyMap<string, Spot>;
  #random: Random;
  #volatilities: Record<string, number> = {};
  #contracts: readonly Contract[] = [];
  /** All contracts by symbol, also the expired ones: whoever holds or watches one still asks for it. */
  #everListed = new Map<string, Contract>();
  #ids = new Map<BrokersAlias, Map<string, Contract | Spot>>();
  #day = new Date(now()).toDateString();
  /** The time for which options are priced. They do not age between two moves, because nobody would hear of it. */
  #pricedAt = now();
  #symbols = new Map<BrokersAlias, Map<string, Contract>>();

  constructor(seed: number, from: number) {
    super();
    this.setMaxListeners(0);
    this.#random = seededRandom(seed);
    this.#listContracts(from);
    this.spots = new Map(
      Object.entries(spotsAtStart).map(([name, value]) => [
        name,
        { name, value, high: value, low: value, previousClose: value },
      ]),
    );
  }

  /** The date whose contracts the market lists. */
  get day(): string {
    return this.#day;
  }

  /** The contracts that trade today. */
  get contracts(): readonly Contract[] {
    return this.#contracts;
  }

  /** The contract with the program's own symbol or, for a broker, with that broker's. */
  contract(symbol: string, broker: BrokersAlias = 'xts'): Contract | undefined {
    let symbols = this.#symbols.get(broker);
    if (!symbols) {
      symbols = new Map(
        [...this.#everListed.values()].map((contract) => [contract.symbols[broker], contract]),
      );
      this.#symbols.set(broker, symbols);
    }
    return symbols.get(symbol);
  }

  /** What a broker knows by the given id. */
  instrument(broker: BrokersAlias, id: InstrumentId): Contract | Spot | undefined {
    let ids = this.#ids.get(broker);
    if (!ids) {
      ids = new Map(
        [...this.#everListed.values()].map((contract) => [String(contract.ids[broker]), contract]),
      );
      for (const spot of this.spots.values()) {
        const spotId =
          spot.name === 'VIX' ? VIXInstrumentIDs[broker] : brokerInstrumentMappings[broker][spot.name];
        ids.set(String(spotId), spot);
      }
      this.#ids.set(broker, ids);
    }
    return ids.get(String(id));
  }

  /** The last price. */
  price(instrument: Contract | Spot): number {
    if ('value' in instrument) return instrument.value;
    const { name } = instrument.underlying;
    return optionPrice(this.spots.get(name)!.value, instrument, this.#pricedAt, this.#volatilities[name]);
  }

  /** Makes the options of the named underlyings dearer or cheaper: a fraction a year, 0.12 at the start. */
  setVolatility(values: Record<string, number>): void {
    Object.assign(this.#volatilities, values);
    this.emit('tick');
  }

  /** Takes over the clock's time, and begins a new day once it shows another date. */
  followClock(): void {
    this.#pricedAt = now();
    const day = new Date(now()).toDateString();
    if (day === this.#day) return;
    this.#day = day;
    this.#listContracts(now());
    for (const spot of this.spots.values()) {
      spot.previousClose = spot.value;
      spot.high = spot.value;
      spot.low = spot.value;
    }
    this.emit('day');
  }

  #listContracts(from: number): void {
    this.#contracts = listContracts(from).map(
      (contract) => this.#everListed.get(contract.symbol) ?? contract,
    );
    for (const contract of this.#contracts) this.#everListed.set(contract.symbol, contract);
    this.#ids.clear();
    this.#symbols.clear();
  }

  /** Moves every spot one random step or, with values, only the named ones. */
  step(values?: Record<string, number>): void {
    this.followClock();
    for (const spot of this.spots.values()) {
      const value = values ? values[spot.name] : walk(spot, this.#random() - 0.5);
      if (value === undefined) continue;
      const ticksToAPoint = spot.name === 'VIX' ? 100 : 20;
      spot.value = Math.round(value * ticksToAPoint) / ticksToAPoint;
      spot.high = Math.max(spot.high, spot.value);
      spot.low = Math.min(spot.low, spot.value);
    }
    this.emit('tick');
  }
}
