/** An event with any number of listeners. */
export class Signal<Value = void> {
  #listeners: ((value: Value) => void)[] = [];

  add(listener: (value: Value) => void): void {
    this.#listeners.push(listener);
  }

  addOnce(listener: (value: Value) => void): void {
    const once = (value: Value) => {
      this.#listeners = this.#listeners.filter((other) => other !== once);
      listener(value);
    };
    this.add(once);
  }

  call(value: Value): void {
    for (const listener of this.#listeners) listener(value);
  }
}
