import { fillOrder, type OpenOrder, openUnits, resizeOrder, type TrackedOrder } from './trackedOrder';

/** The exits that rest at the broker: they wait there for their price, and close what they may still fill. */
export class RestingExits {
  #orders: TrackedOrder[] = [];

  get orders(): readonly TrackedOrder[] {
    return this.#orders;
  }

  get isEmpty(): boolean {
    return this.#orders.length === 0;
  }

  get units(): number {
    return openUnits(this.#orders);
  }

  get ids(): string[] {
    return this.#orders.flatMap(({ id }) => id ?? []);
  }

  get stops(): { ids: string[]; units: number } {
    const stops = this.#orders.filter(({ isStop }) => isStop);
    return { ids: stops.flatMap(({ id }) => id ?? []), units: openUnits(stops) };
  }

  /** Whether any of these exits has no id: some answers name no order. */
  get hasUnidentified(): boolean {
    return this.#orders.some(({ id }) => !id);
  }

  has(order: TrackedOrder): boolean {
    return this.#orders.includes(order);
  }

  find(id: string): TrackedOrder | undefined {
    return this.#orders.find((order) => order.id === id);
  }

  add(order: TrackedOrder): void {
    this.#orders.push(order);
  }

  forget(ids: readonly string[]): void {
    this.#orders = this.#orders.filter(({ id = '' }) => !ids.includes(id));
  }

  clear(): void {
    this.#orders = [];
  }

  /** Gives each exit without an id that of a listed order of the same size. */
  identify(listed: readonly OpenOrder[]): void {
    const left = [...listed];
    for (const order of this.#orders.filter(({ id }) => !id)) {
      const place = left.findIndex(({ quantity }) => quantity === order.quantity);
      if (place >= 0) order.id = left.splice(place, 1)[0]?.id;
    }
  }

  /** Counts so many units as filled, those of the oldest exits first. */
  fill(units: number): void {
    let left = Math.max(0, units);
    for (const order of this.#orders) {
      const filled = Math.min(order.open, left);
      fillOrder(order, filled);
      left -= filled;
    }
  }

  /** Where less is left of an ended exit than the broker says, fills of the others have been taken for its own. */
  takeOff(ended: TrackedOrder, unfilled: number, quantity = ended.quantity): void {
    if (ended.state === 'over') return;
    ended.state = 'over';
    resizeOrder(ended, quantity);
    let left = unfilled;
    for (const order of [ended, ...this.#orders.filter((other) => other !== ended)]) {
      const units = Math.min(order.open, left);
      order.open -= units;
      left -= units;
    }
  }
}
