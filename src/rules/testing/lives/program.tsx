// This module is loaded anew for every page, as in a browser: nothing that a module keeps outlives a reload.
import { render, screen } from '@testing-library/react';
import { MemoryRouter } from 'react-router';
import { App } from '../../../app/frame/App';
// Imported here to be loaded with the page: loading a module takes real time, in which the day's clock would run on.
import '../../../marketdata/feeds/upstoxFrames';
import { mtmKey } from '../../../execution';
import { atmValuesKey, quoteKey } from '../../../marketdata';
import { brokerAccountsKey, positionsStoryKey } from '../../../model';
import { getInstrumentData } from '../../../model/page';
import { writeSlTarget } from '../../../orderupdates/page';
import { connectPageGateway } from '../../../shell/gateway/page';
import { TimeBasedExitAll } from '../../../trading/timedExit/TimeBasedExitAll';
import { changeAtmLevel } from '../../engines/atmLimits/atmLevels';
import { writeSpotLevel } from '../../engines/spotWise';
import { changeMtmRecord } from '../../page';
import { scheduleExit } from '../scheduleExit';
import type { Address } from './addresses';
import { Dashboard as GuardedDashboard, hands } from './dashboard';
import type { Guard } from './guards';

export { FamilyActions } from '../../../app/frame/FamilyActions';
export { Home } from '../../../brokers/page';

export const Dashboard = () => (
  <>
    <GuardedDashboard />
    <TimeBasedExitAll />
  </>
);

const positions = () => hands.cache?.getQueryData(positionsStoryKey(hands.accountId))?.data ?? [];

export const open = (address: Address = '/dashboard') => {
  connectPageGateway();
  void getInstrumentData();
  const { unmount, container } = render(
    <MemoryRouter initialEntries={[address]}>
      <App />
    </MemoryRouter>,
  );
  // If the program asks for a first account, the trader skips that and goes on to the dashboard.
  const goingOn = setInterval(() => {
    const buttons = [...container.querySelectorAll('button')];
    buttons.find(({ textContent }) => textContent === 'Skip')?.click();
  }, 500);
  return {
    unmount: () => {
      clearInterval(goingOn);
      unmount();
    },
    /** The text of the dialog that asks the trader about an account that could not be exited. */
    dialog: () => document.querySelector('[role=alertdialog]')?.textContent ?? '',
    retryExit: () => {
      const buttons = [...document.querySelectorAll<HTMLElement>('[role=alertdialog] button')];
      buttons.find(({ textContent }) => textContent === 'Retry exit')?.click();
    },
    /** What stands in place of the dashboard. */
    screen: () => {
      const cover = container.querySelector('[role=alert] h1')?.closest('[role=alert]') ?? container;
      return cover === container && container.querySelector('output') ? '' : cover.textContent || 'nothing';
    },
    isLive: () => {
      const held = positions().filter(({ netQuantity }) => netQuantity !== 0);
      return (
        held.length > 0 && held.every(({ instrumentId }) => hands.cache.getQueryData(quoteKey(instrumentId)))
      );
    },
    exitAll: () => screen.getByText('Exit 100%').click(),
    /** Arms what closes the position once the market has gone against it, or for it, or after this many seconds. */
    arm: (guard: Guard, seconds: number) => {
      const [row] = positions().filter(({ netQuantity }) => netQuantity !== 0);
      const price = Number(hands.cache.getQueryData(quoteKey(row!.instrumentId)));
      const level = { qty: '1 E', isManual: true } as const;
      if (guard === 'stop loss' || guard === 'move') {
        const qty = guard === 'move' ? '1 Away1' : '1 E';
        writeSlTarget(hands.cache, 'sl', row!.instrumentId, { value: price + 10, ...level, qty });
      }
      if (guard === 'target')
        writeSlTarget(hands.cache, 'target', row!.instrumentId, { value: price - 10, ...level });
      if (guard === 'half')
        writeSlTarget(hands.cache, 'sl', row!.instrumentId, { value: price + 10, ...level, qty: '1/2 E' });
      if (guard === 'half target')
        writeSlTarget(hands.cache, 'target', row!.instrumentId, {
          value: price - 10,
          ...level,
          qty: '1/2 E',
        });
      if (guard === 'schedule') scheduleExit(100, seconds);
      const { syntheticFuturesPrice = 0 } = hands.cache.getQueryData(atmValuesKey)?.NIFTY ?? {};
      if (guard === 'spot level')
        writeSpotLevel(hands.cache, row!.instrumentId, {
          ...{ type: 'SL', qty: '1', instrument: 'NIFTY', instrumentId: row!.instrumentId },
          value: String(syntheticFuturesPrice + 50),
        });
      if (guard === 'ATM limit')
        changeAtmLevel(hands.cache, 'SL', { value: String(hands.atmPremium() + 40), qty: 'E 1' });
      if (guard === 'own limit') {
        const [, family] = hands.cache.getQueryData(brokerAccountsKey)!.data;
        const mtm = hands.cache.getQueryData(mtmKey(family!.id))?.data ?? 0;
        void hands.saveAccount({ id: family!.id, sl: Math.round(mtm - 1000) });
      }
      if (guard !== 'MTM limit') return;
      const limit = Math.round((hands.cache.getQueryData(mtmKey(hands.accountId))?.data ?? 0) - 1000);
      changeMtmRecord(hands.cache, 'SL', { value: String(limit), qty: '1', isManual: true });
      void hands.saveMtmLimits({ predefined_mtm_sl: limit });
    },
    saveSettings: () => hands.saveMtmLimits?.({ predefined_mtm_target: 9_000_000 }),
  };
};
export type ProgramPage = ReturnType<typeof open>;
