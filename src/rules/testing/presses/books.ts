import type { BrokerAccount, UserSettings } from '../../../model';

/** What an account holds, in lots by option: "CE 24500". */
export type Book = Readonly<Record<string, number>>;

export const EXCHANGE_INTERVAL = 50;

/** The option that lies this many points further out of the money. */
export const shifted = (option: string, points: number): string => {
  const [type, strike] = option.split(' ');
  return `${type} ${Number(strike) + (type === 'CE' ? points : -points)}`;
};

export const traded = (book: Book, option: string, lots: number): Book => {
  const { [option]: held = 0, ...others } = book;
  return held + lots === 0 ? others : { ...others, [option]: held + lots };
};

/** A primary and the accounts that copy it, each shifted and multiplied. */
export const copiesOf = (accounts: readonly Partial<BrokerAccount>[], settings: UserSettings) => {
  /** How many points lie between two strikes. */
  const interval = Number(settings.nifty_interval ?? EXCHANGE_INTERVAL);
  const factor = (place: number) =>
    Number(accounts[place]!.nifty_multiplier ?? accounts[place]!.multiplier ?? 1);
  const shift = (place: number) => interval * Number(accounts[place]!.copy_to ?? 0);
  /** What all accounts hold when the primary has this book. */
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
    interval,
    all,
    factor,
    copied: (option: string, place: number) => shifted(option, shift(place)),
    atPrimary: (option: string, place: number) => shifted(option, -shift(place)),
    /** Whether every account's share of this many lots of the primary's is whole. */
    isWhole: (lots: number) => accounts.every((_, place) => Number.isInteger(lots * factor(place))),
    /** What all accounts hold once the primary has traded this many lots, and each other account its share. */
    trade: (books: readonly Book[], option: string, lots: number): Book[] =>
      books.map((book, place) => traded(book, shifted(option, shift(place)), lots * factor(place))),
  };
};
export type Copies = ReturnType<typeof copiesOf>;
