import type { OhlcRecord } from '../../marketdata';

/** The record with the day's high raised or its low lowered to the price; nothing when the price lies between them. */
export const widenDay = (record: OhlcRecord, price: number): OhlcRecord | undefined => {
  const { HIGH, LOW } = record.data ?? {};
  if (price > Number.parseFloat(String(HIGH))) return { ...record, data: { ...record.data, HIGH: price } };
  if (price < Number.parseFloat(String(LOW))) return { ...record, data: { ...record.data, LOW: price } };
  return undefined;
};
