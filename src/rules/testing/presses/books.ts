import type { BrokerAccount } from '../../../model';

/** In lots, by option: "CE 24500". */
export type Book = Readonly<Record<string, number>>;

export const shifted = (option: string, strikes: number): string => {
  const [type, strike] = option.split(' ');
  return `${type} ${Number(strike) + (type === 'CE' ? 50 : -50) * strikes}`;
};

export const traded = (book: Book, option: string, lots: number): Book => {
  const { [option]: held = 0, ...others } = book;
  return held + lots === 0 ? others : { ...others, [option]: held + lots };
};

/** A primary and the accounts that copy it, each shifted and multiplied. */
export const copiesOf = (accounts: readonly Partial<BrokerAccount>[]) => {
  const factor = (place: number) => Number(accounts[place]!.multiplier ?? 1);
  const shift = (place: number) => Number(accounts[place]!.copy_to ?? 0);
  /** What they hold beside a primary with this book. */
  const all = (primary: Book): Book[] =>
    accounts.map((_, place) =>
      Object.fromEntries(
        Object.entries(primary).map(([option, lots]) => [
          shifted(option, shift(place)),
          lots * factor(place),
        ]),
      ),
    );
  return {
    all,
    factor,
    copied: (option: string, place: number) => shifted(option, shift(place)),
    atPrimary: (option: string, place: number) => shifted(option, -shift(place)),
    /** What they hold once the primary has traded so many lots, and each its share. */
    trade: (books: readonly Book[], option: string, lots: number): Book[] =>
      books.map((book, place) => traded(book, shifted(option, shift(place)), lots * factor(place))),
  };
};
export type Copies = ReturnType<typeof copiesOf>;
