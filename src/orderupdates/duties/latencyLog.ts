import type { OrderLatencyStore } from '../../execution/page';
import { debounce } from '../../marketdata';
import { now } from '../../model';
import { logInfo } from '../../shell/logging/page';
import type { ReportedOrder, StreamLogging } from './format';

const QUIET_MS = 10_000;

/** Notes how long after its placement each order of the program reached each status, and logs it once all is quiet. */
export class LatencyLog {
  #times = new Map<string, Record<string, number>>();
  readonly #flush = debounce(() => this.#write(), QUIET_MS);

  constructor(
    private readonly logging: StreamLogging,
    private readonly placed: OrderLatencyStore,
  ) {}

  /** Only the first event of each status counts. */
  note({ id, status }: ReportedOrder): void {
    const placedAt = this.placed.getTimestamp(id);
    if (placedAt === undefined) {
      if (id && this.logging.timesOutsideOrders) this.placed.setTimestamp(id, now());
      return;
    }
    const times = this.#times.get(id) ?? {};
    times[status] ??= now() - placedAt;
    this.#times.set(id, times);
  }

  flushLater(): void {
    this.#flush.ask();
  }

  end(): void {
    this.#flush.cancel();
    this.#write();
  }

  #write(): void {
    for (const [id, timeStamps] of this.#times) {
      const placedAt = new Date(this.placed.getTimestamp(id) ?? 0);
      logInfo(
        `${this.logging.name} | Order ${id} placed at: ${placedAt.toLocaleTimeString()} on ${placedAt.toLocaleDateString()}`,
        { timeStamps, brokerType: this.logging.brokerType },
      );
      this.placed.deleteTimestamp(id);
    }
    this.#times.clear();
  }
}
