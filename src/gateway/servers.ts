import type { BrokerServerKey } from '../model';
import { deployment } from '../model/deployment';
import { BrokersAlias } from '../model/records';
import type { BrokerServer } from './records';

const behindTradingPath = (path: string): string => `${path === '/' ? '' : path}/socket.io`;
const atRoot = (): string => '/socket.io';

type Row = [
  text: string,
  brokerName: BrokersAlias,
  differing?: Partial<Pick<BrokerServer, 'isMarket' | 'socketPath'>>,
];

const noMarket = { isMarket: false };

/** Every broker server that an account can be at, in the order in which the user chooses from them. */
const rows: Record<BrokerServerKey, Row> = {
  'XTS-Morvel': ['XTS - Morvel', BrokersAlias.XTS],
  'XTS-JainamA': ['XTS - Jainam A', BrokersAlias.XTS],
  'XTS-Jainam': ['XTS - Jainam B', BrokersAlias.XTS],
  'XTS-JainamC': ['XTS - Jainam C', BrokersAlias.XTS],
  'XTS-JainamD': ['XTS - Jainam D', BrokersAlias.XTS],
  'XTS-Other': ['XTS - Other', BrokersAlias.XTS],
  'XTS-OtherTOTP': ['XTS - OtherTOTP', BrokersAlias.XTS],
  'Multitrade-JainamC': ['Multitrade - Jainam C', BrokersAlias.MULTITRADE, noMarket],
  'XTS-AcAgarwal': ['XTS - AcAgarwal', BrokersAlias.XTS],
  'XTS-JMFinance': ['XTS - JM Finance', BrokersAlias.XTS],
  'XTS-NirmalBang': ['XTS - NirmalBang', BrokersAlias.XTS],
  'XTS-Ajmera': ['XTS - Ajmera', BrokersAlias.XTS],
  'XTS-Investeria': ['XTS - Investeria', BrokersAlias.XTS],
  'XTS-Junomoneta': ['XTS - Junomoneta', BrokersAlias.XTS],
  'XTS-IBullsSecurities': ['XTS - India Bulls Securities', BrokersAlias.XTS],
  'XTS-ChoiceIndia': ['XTS - ChoiceIndia', BrokersAlias.XTS],
  'XTS-Parasmani': ['XTS - Parasmani', BrokersAlias.XTS],
  'XTS-PureBroking': ['XTS - PureBroking', BrokersAlias.XTS],
  'XTS-IIFL': ['XTS - IIFL', BrokersAlias.XTS],
  'XTS-ArhamShare': ['XTS - ArhamShare', BrokersAlias.XTS],
  'XTS-ShareIndia': ['XTS - ShareIndia', BrokersAlias.XTS],
  'Morvel-Greek': ['Morvel - Greek', BrokersAlias.GREEK],
  'Greek-Other': ['Greek - Other', BrokersAlias.GREEK],
  Upstox: ['Upstox', BrokersAlias.UPSTOX, noMarket],
  Kotak: ['Kotak', BrokersAlias.KOTAK, { isMarket: false, socketPath: atRoot }],
  AngleOne: ['AngleOne', BrokersAlias.ANGLEONE, { isMarket: false, socketPath: atRoot }],
  Zerodha: ['Zerodha', BrokersAlias.Zerodha, { isMarket: false, socketPath: atRoot }],
  Kambala: ['Kambala', BrokersAlias.KAMBALA, { socketPath: atRoot }],
};

const serverOf = (
  key: BrokerServerKey,
  [text, brokerName, { isMarket = true, socketPath = behindTradingPath } = {}]: Row,
): BrokerServer => ({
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
});

export const BrokerServerMapper: Record<string, BrokerServer | undefined> = Object.fromEntries(
  Object.entries(rows).map(([key, row]) => [key, serverOf(key as BrokerServerKey, row)]),
);

/** Brokers at which only the user himself can log in, on the broker's own page. */
const webServers = ['Zerodha', 'Upstox', 'Kambala'] as const satisfies readonly BrokerServerKey[];
export type WebServer = (typeof webServers)[number];

export const isWebServer = (server: string | undefined): server is WebServer =>
  webServers.includes(server as WebServer);
