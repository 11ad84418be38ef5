import { BrokersAlias } from '../../model';
import type { StreamFormat } from '../duties/format';
import { angelOneFormat } from './angelOneFormat';
import { greekFormat } from './greekFormat';
import { kambalaFormat } from './kambalaFormat';
import { kotakFormat } from './kotakFormat';
import { multiTradeFormat } from './multiTradeFormat';
import { upstoxFormat } from './upstoxFormat';
import { xtsFormat } from './xtsFormat';
import { zerodhaFormat } from './zerodhaFormat';

export const streamFormats: Record<BrokersAlias, StreamFormat | undefined> = {
  [BrokersAlias.XTS]: xtsFormat,
  [BrokersAlias.MULTITRADE]: multiTradeFormat,
  [BrokersAlias.UPSTOX]: upstoxFormat,
  [BrokersAlias.KOTAK]: kotakFormat,
  [BrokersAlias.ANGLEONE]: angelOneFormat,
  [BrokersAlias.Zerodha]: zerodhaFormat,
  [BrokersAlias.GREEK]: greekFormat,
  [BrokersAlias.KAMBALA]: kambalaFormat,
  /** The paper account has no broker that could report anything. */
  [BrokersAlias.PAPERTRADE]: undefined,
};
