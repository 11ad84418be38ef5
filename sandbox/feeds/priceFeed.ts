import type { Ground } from '../ground';
import { json, type Service, serviceOf } from '../http/service';
import type { Spot } from '../market/market';

/** Each path with the index or share whose day it tells. */
const paths = {
  '/notapplicable/inidicesindia/IN%3Bbkx': 'BANKEX',
  '/notapplicable/inidicesindia/in%3Bcnxf': 'FINNIFTY',
  '/notapplicable/inidicesindia/in%3BNSX': 'NIFTY',
  '/notapplicable/inidicesindia/in%3Bnbx': 'BANKNIFTY',
  '/notapplicable/inidicesindia/in%3BSEN': 'SENSEX',
  '/notapplicable/inidicesindia/mc%3Bnmidcaps': 'MIDCPNIFTY',
  '/notapplicable/inidicesindia/in%3BIDXN': 'VIX',
  '/nse/equitycash/RI': 'RELIANCE',
  '/nse/equitycash/HDF01': 'HDFCBANK',
  '/nse/equitycash/MPS': 'ADANIPORTS',
  '/nse/equitycash/DT07': 'DIXON',
  '/nse/equitycash/HAL': 'HAL',
};

/** The public service that knows the day's high, low and previous close. */
export const priceFeed = ({ market }: Pick<Ground, 'market'>): Service =>
  serviceOf(
    'pricefeed',
    Object.fromEntries(
      Object.entries(paths).map(([path, name]) => [
        `GET ${path}`,
        () => json(dayOf(market.spots.get(name)!)),
      ]),
    ),
    (message, status = 500) => json({ code: String(status), message }, status),
  );

const dayOf = ({ value, high, low, previousClose }: Spot) => ({
  code: '200',
  message: 'Success',
  data: {
    pricecurrent: value.toFixed(2),
    HIGH: high.toFixed(2),
    LOW: low.toFixed(2),
    priceprevclose: previousClose.toFixed(2),
  },
});
