// @vitest-environment jsdom
import { act } from '@testing-library/react';
import { useEffect, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { Dashboard } from './Dashboard';
import { InstrumentSelectionPanel } from './InstrumentSelectionPanel';
import { openPage } from './testing/openPage';

// jsdom has no database for the history.
vi.mock('../model/page', async (original) => ({
  ...(await original<object>()),
  loadIndexMetricsHistory: async () => [],
}));
vi.mock('../model/instruments/instrumentFiles', () => ({ getInstrumentData: () => new Promise(() => {}) }));

// What the dashboard shows does not matter to this test.
vi.mock('./BooksArea', () => ({ BooksArea: () => null }));
vi.mock('./RulesArea', () => ({ RulesArea: () => null }));
vi.mock('./StrategyPanel', () => ({ StrategyPanel: () => null }));
vi.mock('./settingsBar/DashboardSettingsBar', () => ({ DashboardSettingsBar: () => null }));

const runs = { now: 0, ever: 0 };
vi.mock('../rules/stopOrders/stopOrderHooks', async (original) => ({
  ...(await original<object>()),
  useBrokerSlVerify: () =>
    useEffect(() => {
      runs.now += 1;
      runs.ever += 1;
      return () => {
        runs.now -= 1;
      };
    }, []),
}));

let show: (panels: string[], hasDashboard?: boolean) => void;
const Page = () => {
  const [{ panels, hasDashboard }, set] = useState({ panels: ['bar'], hasDashboard: true });
  show = (next, isThere = true) => act(() => set({ panels: next, hasDashboard: isThere }));
  return (
    <>
      {panels.map((name) => (
        <InstrumentSelectionPanel key={name} />
      ))}
      {hasDashboard && <Dashboard />}
    </>
  );
};

test('the rules run once, whatever the header shows, and stop with the dashboard', async () => {
  const page = await openPage(<Page />);
  for (const panels of [['bar'], [], ['drawer'], ['bar', 'drawer']]) {
    show(panels);
    expect(runs).toEqual({ now: 1, ever: 1 });
  }
  show(['bar'], false);
  expect(runs.now).toBe(0);
  page.close();
});
