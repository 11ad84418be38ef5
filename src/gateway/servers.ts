import type { BrokerServerKey } from '../model';
import { deployment } from '../model/deployment';
import { BrokersAlias } from '../model/records';
import type { BrokerServer } from './records';

const behindTradingPath = (path: string): string => `${path === '/' ? '' : path}/socket.io`;
const atRoot = (): string => '/socket.io';

const server = (
  key: BrokerServerKey,
  text: string,
  brokerName: BrokersAlias,
  { isMarket = true, socketPath = behindTradingPath } = {},
): [BrokerServerKey, BrokerServer] => [
  key,
  {
    text,
    isIncludesPath: true,
    isMarket,
    socketPath,
    get marketUrl() {
      return deployment().gateway.servers?.[key]?.marketUrl ?? '';
    },
    get interactiveUrl() {
      return deployment().gateway.servers?.[key]?.interactiveUrl ?? '';
    },
    brokerName,
  },
];

const noMarket = { isMarket: false };

/** Every broker server that an account can be at, in the order in which the user chooses from them. */
export const BrokerServerMapper = Object.fromEntries([
  server('XTS-Morvel', 'XTS - Morvel', BrokersAlias.XTS),
  server('XTS-JainamA', 'XTS - Jainam A', BrokersAlias.XTS),
  server('XTS-Jainam', 'XTS - Jainam B', BrokersAlias.XTS),
  server('XTS-JainamC', 'XTS - Jainam C', BrokersAlias.XTS),
  server('XTS-JainamD', 'XTS - Jainam D', BrokersAlias.XTS),
  server('XTS-Other', 'XTS - Other', BrokersAlias.XTS),
  server('XTS-OtherTOTP', 'XTS - OtherTOTP', BrokersAlias.XTS),
  server('Multitrade-JainamC', 'Multitrade - Jainam C', BrokersAlias.MULTITRADE, noMarket),
  server('XTS-AcAgarwal', 'XTS - AcAgarwal', BrokersAlias.XTS),
  server('XTS-JMFinance', 'XTS - JM Finance', BrokersAlias.XTS),
  server('XTS-NirmalBang', 'XTS - NirmalBang', BrokersAlias.XTS),
  server('XTS-Ajmera', 'XTS - Ajmera', BrokersAlias.XTS),
  server('XTS-Investeria', 'XTS - Investeria', BrokersAlias.XTS),
  server('XTS-Junomoneta', 'XTS - Junomoneta', BrokersAlias.XTS),
  server('XTS-IBullsSecurities', 'XTS - India Bulls Securities', BrokersAlias.XTS),
  server('XTS-ChoiceIndia', 'XTS - ChoiceIndia', BrokersAlias.XTS),
  server('XTS-Parasmani', 'XTS - Parasmani', BrokersAlias.XTS),
  server('XTS-PureBroking', 'XTS - PureBroking', BrokersAlias.XTS),
  server('XTS-IIFL', 'XTS - IIFL', BrokersAlias.XTS),
  server('XTS-ArhamShare', 'XTS - ArhamShare', BrokersAlias.XTS),
  server('XTS-ShareIndia', 'XTS - ShareIndia', BrokersAlias.XTS),
  server('Morvel-Greek', 'Morvel - Greek', BrokersAlias.GREEK),
  server('Greek-Other', 'Greek - Other', BrokersAlias.GREEK),
  server('Upstox', 'Upstox', BrokersAlias.UPSTOX, noMarket),
  server('Kotak', 'Kotak', BrokersAlias.KOTAK, { isMarket: false, socketPath: atRoot }),
  server('AngleOne', 'AngleOne', BrokersAlias.ANGLEONE, { isMarket: false, socketPath: atRoot }),
  server('Zerodha', 'Zerodha', BrokersAlias.Zerodha, { isMarket: false, socketPath: atRoot }),
  server('Kambala', 'Kambala', BrokersAlias.KAMBALA, { socketPath: atRoot }),
]) as Record<string, BrokerServer | undefined>;
