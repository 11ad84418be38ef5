import { debounce } from '../../marketdata';
import { type InstrumentId, type PriceRuleCode, positionsStoryKey, readOrderTag } from '../../model';
import { reportFailedPriceRule } from '../failedPriceRules';
import type { OrderDesk } from './changes';
import { hasFamily, isPrimary } from './copies';
import { type ReportedOrder, wasTakenBack } from './format';

const QUIET_MS = 3000;

/** The orders of price rules in one option. */
interface Exits {
  /** By order id: whether it has ended with nothing filled. */
  orders: Map<string, boolean>;
  /** Retries that are waiting or unanswered. */
  retries: number;
  look: ReturnType<typeof debounce<[PriceRuleCode]>>;
}

/**
 * Has a price rule armed again if its exit has come to nothing. An armed rule sends its whole exit once more, on every
 * account, so in any doubt the rule stays as it is.
 */
export class PriceRuleExits {
  readonly #byOption = new Map<InstrumentId, Exits>();

  constructor(private readonly deskNow: () => OrderDesk) {}

  hear(order: ReportedOrder): void {
    const { priceRule } = readOrderTag(order.tag);
    if (!priceRule) return;
    const { orders, look } = this.#exitsOf(order.instrumentId);
    const hasFailed = wasTakenBack(order) && order.unfilled >= order.quantity;
    orders.set(order.id, hasFailed || orders.get(order.id) === true);
    look.ask(priceRule.code);
  }

  /** Starts the quiet time anew once the retry has been answered, because the retry's own messages may come later. */
  async awaitRetry(order: ReportedOrder, answered: Promise<void>): Promise<void> {
    const { priceRule } = readOrderTag(order.tag);
    if (!priceRule) return;
    const exits = this.#exitsOf(order.instrumentId);
    exits.retries += 1;
    await answered;
    exits.retries -= 1;
    if (this.#byOption.get(order.instrumentId) === exits) exits.look.ask(priceRule.code);
  }

  end(): void {
    for (const { look } of this.#byOption.values()) look.cancel();
    this.#byOption.clear();
  }

  #exitsOf(instrumentId: InstrumentId): Exits {
    const exits: Exits = this.#byOption.get(instrumentId) ?? {
      orders: new Map(),
      retries: 0,
      look: debounce((code) => this.#look(exits, code, instrumentId), QUIET_MS),
    };
    this.#byOption.set(instrumentId, exits);
    return exits;
  }

  #look({ orders, retries }: Exits, code: PriceRuleCode, instrumentId: InstrumentId): void {
    const desk = this.deskNow();
    const story = desk.cache.getQueryData(positionsStoryKey(desk.account.id))?.data ?? [];
    const isFlat = story.some((row) => row.instrumentId === instrumentId && row.netQuantity === 0);
    const haveAllFailed = retries === 0 && [...orders.values()].every(Boolean);
    if (haveAllFailed && !isFlat && isPrimary(desk) && !hasFamily(desk))
      reportFailedPriceRule(code, instrumentId);
  }
}
