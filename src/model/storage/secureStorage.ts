import { decipher, encipher } from './passphrase';

/** Begins the stored names; the rule reset and the clearing of storage tell the entries by it. */
const PREFIX = '@secure.';

const kindLetter = (value: unknown): string =>
  typeof value === 'string' ? 's' : typeof value === 'number' ? 'n' : typeof value === 'boolean' ? 'b' : 'j';

/**
 * Key-value store on top of local storage whose values cannot be read there. An entry lies under the prefix, a
 * letter for the kind of its value, "." and its key. Reads come from a copy in memory, so what another window
 * writes is seen after this page has started again.
 */
export class SecureStorage {
  readonly #storage: Storage;
  readonly #passphrase: string;
  /** Key to stored name and the value's JSON text: whoever reads gets a value of his own. */
  readonly #entries = new Map<string, { name: string; json: string }>();

  constructor(storage: Storage, passphrase: string) {
    this.#storage = storage;
    this.#passphrase = passphrase;
    for (const name of Object.keys(storage)) {
      if (!name.startsWith(PREFIX)) continue;
      const json = this.#decipher(storage.getItem(name) ?? '');
      if (json) this.#entries.set(name.slice(PREFIX.length + 2), { name, json });
    }
  }

  getItem(key: string): unknown {
    const entry = this.#entries.get(key);
    return entry ? JSON.parse(entry.json) : null;
  }

  setItem(key: string, value: unknown): void {
    const name = `${PREFIX}${kindLetter(value)}.${key}`;
    const json = JSON.stringify(value);
    const before = this.#entries.get(key);
    if (before && before.name !== name) this.#storage.removeItem(before.name);
    this.#entries.set(key, { name, json });
    this.#storage.setItem(name, encipher(json, this.#passphrase));
  }

  removeItem(key: string): void {
    const entry = this.#entries.get(key);
    if (!entry) return;
    this.#entries.delete(key);
    this.#storage.removeItem(entry.name);
  }

  keys(): string[] {
    return [...this.#entries.keys()];
  }

  /** Empties all of local storage, entries of others included. */
  clear(): void {
    this.#entries.clear();
    this.#storage.clear();
  }

  /** Nothing for an entry that was written under another passphrase. */
  #decipher(text: string): string | undefined {
    try {
      const json = decipher(text, this.#passphrase);
      JSON.parse(json);
      return json;
    } catch {
      return undefined;
    }
  }
}
