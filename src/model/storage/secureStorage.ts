import { decipher, encipher } from './passphrase';

/** Every stored name begins with this. The rule reset and the clearing of storage recognise the entries by it. */
const PREFIX = '@secure.';

const kindLetter = (value: unknown): string =>
  typeof value === 'string' ? 's' : typeof value === 'number' ? 'n' : typeof value === 'boolean' ? 'b' : 'j';

/**
 * Key-value store that keeps its values enciphered in local storage. An entry's name there is the prefix, a letter for
 * the kind of its value, "." and its key. Reads come from a copy in memory, which lacks what another page writes later.
 */
export class SecureStorage {
  readonly #storage: Storage;
  readonly #passphrase: string;
  /** Stored name and JSON text of each key's value. Every reader parses the text, and so gets a copy of his own. */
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

  /** Empties all of local storage, also entries that do not belong to this store. */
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
