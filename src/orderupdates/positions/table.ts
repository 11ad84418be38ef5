import { BrokersAlias } from '../../model';
import { angelOne } from './angelOne';
import type { PositionsFormat } from './format';
import { greek } from './greek';
import { kambala } from './kambala';
import { kotak } from './kotak';
import { multiTrade } from './multiTrade';
import { paperTrade } from './paperTrade';
import { upstox } from './upstox';
import { xts } from './xts';
import { zerodha } from './zerodha';

export const positionsFormats: Record<BrokersAlias, PositionsFormat> = {
  [BrokersAlias.XTS]: xts,
  [BrokersAlias.MULTITRADE]: multiTrade,
  [BrokersAlias.UPSTOX]: upstox,
  [BrokersAlias.PAPERTRADE]: paperTrade,
  [BrokersAlias.KOTAK]: kotak,
  [BrokersAlias.Zerodha]: zerodha,
  [BrokersAlias.ANGLEONE]: angelOne,
  [BrokersAlias.GREEK]: greek,
  [BrokersAlias.KAMBALA]: kambala,
};
