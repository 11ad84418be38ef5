import { expect, it } from 'vitest';
import { editTime, type TimeEdit } from './timeKeys';

it.each([
  ['031500', '03:15:00 PM'],
  ['3:15:00 AM', '03:15:00 PM'],
  ['09:30:00 PM', '09:30:00 AM'],
  ['11:00:00 PM', '11:00:00 AM'],
  ['1205', '12:05:30 PM'],
  ['1430', '02:30:30 PM'],
  ['1:5:7', '01:05:07 PM'],
  ['10x99', '10:09:09 AM'],
  [['ArrowUp', 'ArrowUp', 'ArrowRight', 'ArrowDown'], '12:59:30 PM'],
])('makes of 10:00:30 AM with the keys %s the time %s', (keys, time) => {
  const start: TimeEdit = { time: '10:00:30 AM', section: 0 };
  expect([...keys].reduce((edit, key) => editTime(edit, key) ?? edit, start).time).toBe(time);
});
