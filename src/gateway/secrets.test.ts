import { afterEach, expect, test, vi } from 'vitest';
import type { BrokerAccount } from '../model';
import { followClock } from '../model/clock';
import { applyDeploymentSettings, type DeploymentSettings } from '../model/deployment';
import { BrokersAlias } from '../model/records';
import { brokerRequests } from './brokerRequests';
import { change, limitOrder } from './brokers/testing/wire';
import { HttpFailure } from './httpFailure';
import { oneTimeCode } from './oneTimeCode';
import type { HttpReply } from './records';
import { BrokerServerMapper } from './servers';
import { connectGateway } from './surroundings';

const SECRET = 'GEHEIM';
const totp_secret = 'JBSWY3DPEHPK3PXP';
const host = 'https://broker.test';

/** Every secret that an account or a reply can have. */
const account = {
  id: 1,
  role: 'primary',
  marketUserId: 'U1',
  interactiveUserId: 'U1',
  InteractiveUrl: host,
  MarketUrl: host,
  InteractiveApiKey: 'key',
  InteractiveSecretKey: SECRET,
  MarketApiKey: 'key',
  MarketSecretKey: SECRET,
  password: SECRET,
  totp: SECRET,
  totp_secret,
  checksum: SECRET,
  request_token: SECRET,
  payload: { code: SECRET, checksum: SECRET },
  isClient: 1,
  proxyConfig: { host: 'proxy', port: 1, username: 'trader', password: SECRET },
  token: {
    interactive_url: host,
    interactive_token: SECRET,
    access_token: SECRET,
    market_token: SECRET,
    sid: SECRET,
    extra_data: JSON.stringify({ gcid: 'G1', gscid: 'U1', sessionId: SECRET }),
  },
};
const tokens = {
  token: SECRET,
  access_token: SECRET,
  request_token: SECRET,
  refresh_token: SECRET,
  sid: SECRET,
};
const reply = JSON.stringify({
  ...tokens,
  message: `${SECRET} has expired`,
  emsg: `${SECRET} has expired`,
  sessionToken: SECRET,
  susertoken: SECRET,
  status: true,
  type: 'success',
  stat: 'Ok',
  result: { ...tokens, uniqueKey: SECRET, accessToken: SECRET, connectionString: host },
  data: { ...tokens, jwtToken: SECRET, refreshToken: SECRET, feedToken: SECRET, public_token: SECRET },
  response: { sessionId: SECRET, data: {} },
});

afterEach(() => {
  followClock();
  vi.restoreAllMocks();
});

test.each([
  { outcome: 'succeed', answer: (): HttpReply => ({ status: 200, body: reply }) },
  { outcome: 'are refused', answer: (): HttpReply => ({ status: 400, body: reply }) },
  {
    outcome: 'get no answer',
    answer: (): HttpReply => {
      throw new HttpFailure('The connection broke');
    },
  },
])('no log line and no complaint holds a secret when logins and orders $outcome', async ({ answer }) => {
  followClock({ time: Date.UTC(2026, 7, 10), at: 0, rate: 0 });
  const deployed = { HOST_LOOKUP_V2_HOSTS: [], hostLookupPassword: SECRET, servers: {} };
  applyDeploymentSettings({ gateway: deployed, account: {} } as unknown as DeploymentSettings);
  const lines: string[] = [];
  const note = (...values: unknown[]) => void lines.push(JSON.stringify(values));
  vi.spyOn(console, 'error').mockImplementation(note);
  const http = { send: async () => answer(), through: () => http };
  connectGateway({ http, log: note, reportSubscriptionLimit: () => {} });

  const accountAt = (brokerName: BrokersAlias, more: object) =>
    ({ ...structuredClone(account), brokerName, ...more }) as BrokerAccount;
  const servers = Object.entries(BrokerServerMapper);
  const logins = servers.map(([brokerServer, server]) => accountAt(server!.brokerName, { brokerServer }));
  for (const broker of logins) {
    const login = await brokerRequests.fetchInteractiveLogin(broker);
    if ('isError' in login) note(login);
  }

  const kinds = Object.values(BrokersAlias).map((brokerName) => accountAt(brokerName, {}));
  for (const broker of [...kinds, accountAt('Greek', { isDealer: 1 })]) {
    const calls = [
      brokerRequests.fetchXtsOrder({ reqPayload: limitOrder, broker, logContext: { broker } }),
      brokerRequests.fetchXtsModifyOrder({ reqPayload: change, broker }),
      brokerRequests.fetchXtsCancelOrder({ reqPayload: 1, broker }),
      brokerRequests.fetchXtsBalance({ reqPayload: {}, broker }),
    ];
    for (const call of calls) await call.catch(note);
  }

  expect(lines.length).toBeGreaterThan(20);
  for (const secret of [SECRET, btoa(SECRET), oneTimeCode(totp_secret)]) {
    expect(lines.filter((line) => line.includes(secret))).toEqual([]);
  }
});
