import { BrokersAlias } from '../../model';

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

/** The time of an order or a trade as its broker writes it, made readable for Greek and the paper account. */
export const shownTime = (time: string, broker: BrokersAlias): string => {
  if (!time || (broker !== BrokersAlias.GREEK && broker !== BrokersAlias.PAPERTRADE)) return time;
  const date = new Date(broker === BrokersAlias.GREEK ? Number(time) * 1000 : time);
  return Number.isNaN(date.getTime()) ? time : indianTime.format(date).replace(/\s/g, ' ');
};
