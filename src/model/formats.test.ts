import { expect, it } from 'vitest';
import {
  formatIndianCurrency,
  formatIST,
  formatIsoExpiryDate,
  formatPrice,
  indianCurrencyFormatter,
  toEpochSeconds,
  toTitleCase,
} from './formats';

it.each([
  [formatIndianCurrency(12345678), '1.23 Cr'],
  [formatIndianCurrency(250000), '2.50 Lakh'],
  [formatIndianCurrency(99999), '99999'],
  [formatIndianCurrency(-250000), '-250000'],
  [formatIndianCurrency('abc'), '0'],
  [indianCurrencyFormatter(1234567.456), '12,34,567.46'],
  [indianCurrencyFormatter('-250000'), '-2,50,000'],
  [indianCurrencyFormatter(null), '0'],
  [formatPrice(123456.7), '₹1,23,456.70'],
  [formatPrice(0), '₹0.00'],
  [formatPrice(undefined), ''],
  [formatIST(Date.UTC(2025, 5, 5, 3, 45) / 1000), '09:15:00 AM'],
  [formatIsoExpiryDate('2025-06-05T14:30:00'), '5 Jun'],
  [toTitleCase('is_hedge'), 'Is Hedge'],
  [toTitleCase('autoReconcile'), 'Auto Reconcile'],
])('writes %s', (text, expected) => {
  expect(text).toBe(expected);
});

it('turns a calendar day into its midnight in UTC', () => {
  expect(toEpochSeconds({ year: 2025, month: 6, day: 5 })).toBe(Date.UTC(2025, 5, 5) / 1000);
  expect(toEpochSeconds(1749081600)).toBe(1749081600);
});
