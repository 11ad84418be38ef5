import { BrokersAlias } from '../../model';
import type { BrokerValue, NormalizedOrder } from '../../orderupdates';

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
export const shownOrderTime = ({ Broker, OrderGeneratedDateTime: time }: NormalizedOrder): BrokerValue => {
  if (!time || (Broker !== BrokersAlias.GREEK && Broker !== BrokersAlias.PAPERTRADE)) return time ?? '';
  const date = new Date(Broker === BrokersAlias.GREEK ? Number(time) * 1000 : time);
  return Number.isNaN(date.getTime()) ? time : indianTime.format(date).replace(/\s/g, ' ');
};
