import { type BrokerRow, numberIn, textIn } from '../brokerRows';
import type { Fill } from '../duties/format';
import { averageOf, sidesOf } from './rows';

export const isPositionOf = (position: BrokerRow, { row }: Fill): boolean =>
  (Boolean(row.token) && textIn(position.token) === textIn(row.token)) ||
  (Boolean(row.tsym) &&
    position.tsym === row.tsym &&
    (!position.exch || !row.exch || position.exch === row.exch));

/** The fields that tell whose position it is and in which option, as far as a fill has them. */
const identityOf = ({ row, instrumentId }: Fill): BrokerRow => ({
  stat: row.stat || 'Ok',
  uid: row.uid || row.actid,
  actid: row.actid || row.uid,
  exch: row.exch,
  tsym: row.tsym,
  prd: row.pcode || row.prd,
  s_prdt_ali: row.s_prdt_ali,
  token: textIn(instrumentId),
  symname: row.symname || (textIn(row.tsym).match(/^[A-Z]+(?=\d)/)?.[0] ?? ''),
  instname: row.instname,
  cname: row.cname,
  dname: row.dname,
  pp: row.pp || '2',
  mult: row.mult || '1',
  prcftr: row.prcftr || '1.000000',
  ls: row.ls || '',
  ti: row.ti || '0.05',
  brkname: row.brkname,
});

const NO_OPEN_ORDERS = {
  openbuyqty: '00',
  opensellqty: '00',
  openbuyamt: '0.00',
  opensellamt: '0.00',
  upload_prc: '00',
};

/** Fills the empty fields of a row from `fields`. */
const completed = (position: BrokerRow, fields: BrokerRow): BrokerRow => {
  const row = { ...position };
  for (const [name, value] of Object.entries(fields)) row[name] ||= value;
  return row;
};

/** One side of a position after the fill: today's trades, and the same with what was carried in. */
const sideAfter = (side: 'buy' | 'sell', position: BrokerRow, quantity: number, amount: number) => {
  const today = numberIn(position[`day${side}qty`]) + quantity;
  const todaysAmount = numberIn(position[`day${side}amt`]) + amount;
  const total = today + numberIn(position[`cf${side}qty`]);
  const totalAmount = todaysAmount + numberIn(position[`cf${side}amt`]);
  const average = averageOf(totalAmount, total);
  const fields = {
    [`day${side}qty`]: String(today),
    [`day${side}amt`]: todaysAmount.toFixed(2),
    [`day${side}avgprc`]: averageOf(todaysAmount, today).toFixed(2),
    [`tot${side}amt`]: totalAmount.toFixed(2),
    [`tot${side}avgprc`]: average.toFixed(2),
    [`${side}avgprc`]: average.toFixed(2),
  };
  return { total, average, fields };
};

export const positionAfter = (fill: Fill, position: BrokerRow | undefined): BrokerRow => {
  const before = position
    ? completed(position, { ...identityOf(fill), ...NO_OPEN_ORDERS })
    : identityOf(fill);
  const { bought, sold, buyAmount, sellAmount } = sidesOf(fill);
  const buys = sideAfter('buy', before, bought, buyAmount);
  const sells = sideAfter('sell', before, sold, sellAmount);
  const net = buys.total - sells.total;
  const matched = Math.min(buys.total, sells.total);
  return {
    ...before,
    t: 'pm',
    ...buys.fields,
    ...sells.fields,
    netqty: String(net),
    netavgprc: (net === 0 ? 0 : (net > 0 ? buys : sells).average).toFixed(2),
    rpnl: (matched && (sells.average - buys.average) * matched).toFixed(2),
  };
};
