/** Numbers, money and times as the screens write them. */

const rupees = new Intl.NumberFormat('en-IN', { style: 'currency', currency: 'INR' });
const grouped = new Intl.NumberFormat('en-IN', { maximumFractionDigits: 2 });
const dayAndMonth = new Intl.DateTimeFormat('en-GB', { day: 'numeric', month: 'short' });
const indianTime = new Intl.DateTimeFormat('en-US', {
  timeZone: 'Asia/Kolkata',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hour12: true,
});

/** "₹1,23,456.70"; empty for no value. */
export const formatPrice = (amount: number | null | undefined): string =>
  amount === null || amount === undefined ? '' : rupees.format(amount);

/** "1.23 Cr", "2.50 Lakh" or the plain number. */
export const formatIndianCurrency = (amount: number | string | null | undefined): string => {
  const value = Number(amount) || 0;
  if (value >= 1e7) return `${(value / 1e7).toFixed(2)} Cr`;
  if (value >= 1e5) return `${(value / 1e5).toFixed(2)} Lakh`;
  return String(value);
};

/** "12,34,567.5"; "0" for no value. */
export const indianCurrencyFormatter = (amount: number | string | null | undefined): string =>
  grouped.format(Number(amount) || 0);

/** Rupees, rounded to two decimals. */
export const inPaise = (amount: number): number => Number(amount.toFixed(2));

/** "5 Jun". */
export const formatIsoExpiryDate = (date: string | number | Date): string =>
  dayAndMonth.format(new Date(date));

/** Time of day in India: "09:15:00 AM". Some engines write a narrow blank before the marker. */
export const formatIST = (epochSeconds: number): string =>
  indianTime.format(epochSeconds * 1000).replace(/\s/g, ' ');

/** "is_hedge" and "isHedge" as "Is Hedge". */
export const toTitleCase = (name: string): string =>
  name
    .replace(/_/g, ' ')
    .replace(/([A-Z])/g, ' $1')
    .trim()
    .split(' ')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');

/** A chart's time: epoch seconds as they are, or a calendar day as its midnight in UTC. */
export const toEpochSeconds = (time: number | { year: number; month: number; day: number }): number =>
  typeof time === 'number' ? time : Date.UTC(time.year, time.month - 1, time.day) / 1000;
