import { expect, it } from 'vitest';
import { spotCells } from './spotCells';

const ohlCData = { data: { priceprevclose: '2500.00', HP: '2510.5', LOW: 2480, LP: 1 } };

it('keeps the sign of a fall', () => {
  expect(spotCells({ quote: 2487.5, ohlCData }, { InitialAtmValue: 49.75 })).toEqual({
    spot: '2487.5',
    gain: -12.5,
    change: '-12.50 (-0.50%)',
    atmValue: '49.75',
    atmPercent: '2.00%',
    high: '2510.5',
    low: '2480',
  });
});

it('shows no fall to a price that is not known yet', () => {
  const cells = spotCells({ quote: 0, ohlCData }, { atmValue: 120 });
  expect(cells).toMatchObject({ spot: '-', change: '-', gain: 0, atmPercent: '0.00%' });
  expect(spotCells(undefined, undefined)).toMatchObject({ atmValue: '-', atmPercent: '-', high: '-' });
});
