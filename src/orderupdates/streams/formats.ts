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

/** The paper account has no stream. */
export const streamFormats: Partial<Record<BrokersAlias, StreamFormat>> = {
  [BrokersAlias.XTS]: xtsFormat,
  [BrokersAlias.MULTITRADE]: multiTradeFormat,
  [BrokersAlias.UPSTOX]: upstoxFormat,
  [BrokersAlias.KOTAK]: kotakFormat,
  [BrokersAlias.ANGLEONE]: angelOneFormat,
  [BrokersAlias.Zerodha]: zerodhaFormat,
  [BrokersAlias.GREEK]: greekFormat,
  [BrokersAlias.KAMBALA]: kambalaFormat,
};
