import { useEffect } from 'react';
import type { CustomOrderLeg } from '../../execution';
import { PositionLtp } from '../../execution/page';
import { useSubscribeInstrument } from '../../marketdata/page';
import { BrokersAlias } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import type { LegContract, LegScreen } from '../records';
import { legSymbol } from './legs';

interface LegPriceProps {
  leg: CustomOrderLeg;
  contract: LegContract;
  screen: LegScreen;
}

/** Makes the feed send a leg's price, also after a new market login has forgotten all that was asked for. */
const useLivePrice = (symbol: string, { instrumentId }: CustomOrderLeg, screen: LegScreen): void => {
  const { thirdPartyBroker, customStrikePriceMapper, setCustomStrikePriceMapper } =
    useInstrumentStoreContext();
  const asksItself = screen === 'custom' && thirdPartyBroker === BrokersAlias.XTS;
  useSubscribeInstrument(asksItself ? Number(instrumentId) : 0);
  useEffect(() => {
    if (asksItself || !instrumentId || customStrikePriceMapper.get(symbol) === instrumentId) return;
    setCustomStrikePriceMapper((known) => new Map(known).set(symbol, instrumentId));
  }, [asksItself, symbol, instrumentId, customStrikePriceMapper, setCustomStrikePriceMapper]);
};

/** A leg's last price; the ATM call's for a strike that the feed does not list. */
export const LegPrice = ({ leg, contract: { underlying, expiry, idOf }, screen }: LegPriceProps) => {
  const { atmPrice } = useInstrumentStoreContext();
  const tradingSymbol = legSymbol(underlying, leg);
  useLivePrice(tradingSymbol, leg, screen);
  const atmCall = legSymbol(underlying, { expiry, derivativeType: 'CE', strike: atmPrice });
  const instrumentId = leg.instrumentId || (leg.strike ? idOf(atmCall) : '');
  return <PositionLtp value={{ tradingSymbol, instrumentId }} />;
};
