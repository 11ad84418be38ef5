/** An event with any number of listeners. */
export class Signal<Value = void> {
  #listeners: ((value: Value) => void)[] = [];

  add(listener: (value: Value) => void): void {
    this.#listeners.push(listener);
  }

  call(value: Value): void {
    for (const listener of this.#listeners) listener(value);
  }
}
