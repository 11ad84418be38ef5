import type { ReportedOrder } from '../../orderupdates/page';

const indianTime = new Intl.DateTimeFormat('en-IN', {
  timeZone: 'Asia/Kolkata',
  day: '2-digit',
  month: 'short',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hour12: true,
});

/** When an order was made, as its broker writes it, or else in India's time. */
export const shownOrderTime = ({ placedAt }: ReportedOrder): string =>
  typeof placedAt === 'number' ? indianTime.format(placedAt).replace(/\s/g, ' ') : placedAt;
