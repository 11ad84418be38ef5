import { expect, test } from 'vitest';
import { applyDeploymentSettings, type DeploymentSettings } from '../model/deployment';
import { BrokerServerMapper } from './servers';

applyDeploymentSettings({
  gateway: { servers: { 'Greek-Other': { interactiveUrl: 'https://greek.test' } } },
} as DeploymentSettings);

test('lists 28 servers, with the addresses of the deployment', () => {
  expect(Object.keys(BrokerServerMapper)).toHaveLength(28);
  expect(BrokerServerMapper['XTS-Jainam']?.text).toBe('XTS - Jainam B');
  expect(BrokerServerMapper['Greek-Other']).toMatchObject({
    marketUrl: '',
    interactiveUrl: 'https://greek.test',
    isMarket: true,
    brokerName: 'Greek',
  });
  expect(BrokerServerMapper['XTS-Symphony']).toBeUndefined();
});

test.each([
  { server: 'XTS-IIFL', path: '/interactive', socketPath: '/interactive/socket.io' },
  { server: 'XTS-IIFL', path: '/', socketPath: '/socket.io' },
  { server: 'Kotak', path: '/interactive', socketPath: '/socket.io' },
])('$server streams orders for $path at $socketPath', ({ server, path, socketPath }) => {
  expect(BrokerServerMapper[server]?.socketPath(path)).toBe(socketPath);
});
