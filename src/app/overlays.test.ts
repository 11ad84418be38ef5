// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { useLoading, usePercentageLoading } from './overlays';

it('covers the window once, with the later overlay on top', () => {
  const percentage = usePercentageLoading();
  const spinner = useLoading();
  percentage.appendLoading();
  for (const _ of [1, 2]) spinner.appendLoading();
  const shown = () => [...document.querySelectorAll('[role=status]')].map((overlay) => overlay.lastChild);
  expect(shown()).toHaveLength(2);
  percentage.setPercent(44.4);
  expect(shown().map((last) => last?.textContent)).toEqual(['44%', '']);

  for (const _ of [1, 2]) spinner.removeLoading();
  expect(shown()).toHaveLength(1);
  percentage.removeLoading();
  expect(shown()).toEqual([]);
});
