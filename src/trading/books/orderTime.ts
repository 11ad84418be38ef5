import { BrokersAlias } from '../../model';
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

/** When an order was made, as its broker writes it; Greek and the paper account have no time of day to read. */
export const shownOrderTime = ({ placedAt }: ReportedOrder, broker: BrokersAlias): string => {
  if (!placedAt || (broker !== BrokersAlias.GREEK && broker !== BrokersAlias.PAPERTRADE)) return placedAt;
  const date = new Date(broker === BrokersAlias.GREEK ? Number(placedAt) * 1000 : placedAt);
  return Number.isNaN(date.getTime()) ? placedAt : indianTime.format(date).replace(/\s/g, ' ');
};
