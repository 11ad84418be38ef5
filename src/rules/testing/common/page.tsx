import { type QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { render } from '@testing-library/react';
import type { ReactNode } from 'react';
import { MemoryRouter } from 'react-router';
import { afterAll, beforeAll, vi } from 'vitest';
import { ContextProviders } from '../../../app/frame/ContextProviders';
import { FamilyActions } from '../../../app/frame/FamilyActions';
import { useInstrumentLists } from '../../../dashboard/useInstrumentLists';
// Imported here to be loaded with the page: loading a module takes real time, in which the day's clock would run on.
import '../../../marketdata/feeds/upstoxFrames';
import { createSocketHolder } from '../../../marketdata/line/socketHolder';
import { BrokerMarketSubscription } from '../../../marketdata/page';
import { TestWorker } from '../../../marketdata/testing/workers';
import { MultiBrokerSubscriptions } from '../../../orderupdates/page';
import { RulesRunner, TickRules } from '../../page';
import { guardStorage, type Life, lives, stopClock } from './pageLife';

/** Runs each of the page's workers in the test's own thread. */
export function AnyWorker(address: URL) {
  if (!String(address).includes('socketWorker')) return new TestWorker(address);
  const worker = {
    onmessage: (_: { data: unknown }) => {},
    postMessage: createSocketHolder((data) => queueMicrotask(() => worker.onmessage({ data }))),
  };
  return worker;
}

/** For a file whose tests have a clock of their own. With LOUD set, the console shows what the page writes there. */
export const prepareDays = () => {
  beforeAll(() => {
    stopClock();
    guardStorage();
    vi.stubGlobal('Worker', AnyWorker);
    vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
    const ignore = () => {};
    if (!process.env.LOUD) vi.stubGlobal('console', { ...console, log: ignore, warn: ignore, error: ignore });
  });
  afterAll(() => vi.unstubAllGlobals());
};

/** The dashboard without its screens. */
const Dashboard = () => {
  const instruments = useInstrumentLists();
  return (
    <>
      <FamilyActions />
      {instruments && <BrokerMarketSubscription {...instruments} />}
      <TickRules />
      <RulesRunner />
      <MultiBrokerSubscriptions />
    </>
  );
};

export const openPage = (cache: QueryClient, children?: ReactNode) => {
  const life: Life = { isOver: false };
  const run = <Answer,>(deed: () => Answer): Answer => lives.run(life, deed);
  const { unmount } = run(() =>
    render(
      <QueryClientProvider client={cache}>
        <ContextProviders>
          <Dashboard />
          {children}
        </ContextProviders>
      </QueryClientProvider>,
      { wrapper: MemoryRouter },
    ),
  );
  return {
    cache,
    /** Ends the page as a reload does. */
    end: () => {
      run(() => dispatchEvent(new Event('pagehide')));
      life.isOver = true;
      run(unmount);
    },
  };
};
export type DayPage = ReturnType<typeof openPage>;
