// @vitest-environment jsdom
import { act } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { openPage } from '../dashboard/testing/openPage';
import { type PriceLegs, usePriceLegs } from './usePriceLegs';

const subscribeAtXts = vi.hoisted(() => vi.fn());
vi.mock('./xts/subscriptions', () => ({
  useSubscribeInstrumentMultiple: () => ({ mutate: subscribeAtXts }),
}));
vi.mock('../model/instruments/instrumentFiles', () => ({ getInstrumentData: () => new Promise(() => {}) }));

let priceLegs: PriceLegs;
const Asker = () => {
  priceLegs = usePriceLegs();
  return null;
};
const [unlisted, call, put] = [0, 1, 2].map((instrumentId) => ({
  instrumentId,
  tradingSymbol: `option ${instrumentId}`,
}));

test.each(['xts', 'Zerodha'] as const)(
  'legs that follow each other are subscribed together at %s, each once',
  async (brokerName) => {
    subscribeAtXts.mockClear();
    const { stores, close } = await openPage(<Asker />, {
      accounts: [{ id: 1, role: 'primary', brokerName }],
    });
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
    act(() => priceLegs([call!, call!, unlisted!]));
    act(() => vi.advanceTimersByTime(199));
    for (const legs of [[put!], [call!]]) {
      act(() => priceLegs(legs));
      act(() => vi.advanceTimersByTime(200));
    }
    vi.useRealTimers();
    const isXts = brokerName === 'xts';
    expect(subscribeAtXts.mock.calls).toEqual(
      isXts ? [[{ instruments: [call, put], isTradingSymbol: true }]] : [],
    );
    expect([...stores.instruments.customStrikePriceMapper.values()]).toEqual(isXts ? [] : [1, 2]);
    close();
  },
);
