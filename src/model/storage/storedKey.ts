declare const storedValue: unique symbol;

/** One entry of local storage: its name, the store that holds it and the type of its value. */
export interface StoredKey<Value, Store extends 'enciphered' | 'plain' = 'enciphered' | 'plain'> {
  readonly name: string;
  readonly store: Store;
  readonly [storedValue]?: Value;
}

/** An entry of the enciphered store. */
export const encipheredEntry = <Value>(name: string): StoredKey<Value, 'enciphered'> => ({
  name,
  store: 'enciphered',
});

/** An entry of plain local storage, kept as JSON text. */
export const plainEntry = <Value>(name: string): StoredKey<Value, 'plain'> => ({ name, store: 'plain' });

/** A part of the ledger of what is under way: one page writes it, and the next one takes it up. */
export interface LedgerPart<Value> {
  readonly name: string;
  /** The next page takes this part up also on a later day, not only on the same one. */
  readonly outlivesNight: boolean;
  readonly [storedValue]?: Value;
}

export const ledgerPart = <Value>(name: string, { outlivesNight = false } = {}): LedgerPart<Value> => ({
  name,
  outlivesNight,
});
