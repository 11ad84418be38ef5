import { BrokersAlias } from '../../model/records';
import type { BrokerAdapter } from './adapter';
import { angelOne } from './angelOne';
import { greek } from './greek';
import { kambala } from './kambala';
import { kotak } from './kotak';
import { multiTrade } from './multiTrade';
import { paperTrade } from './paperTrade';
import { upstox } from './upstox';
import { xts } from './xts';
import { zerodha } from './zerodha';

export const brokerAdapters: Record<BrokersAlias, BrokerAdapter> = {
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
