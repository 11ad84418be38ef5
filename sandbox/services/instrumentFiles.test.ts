// @vitest-environment jsdom
import { afterAll, beforeAll, expect, it } from 'vitest';
import { applyDeploymentSettings, type BrokersAlias, ExpiringInstrumentOptions } from '../../src/model';
import { getExchangeId, getInstrumentData } from '../../src/model/page';
import { type Sandbox, startSandbox } from '../index';

let sandbox: Sandbox;
beforeAll(async () => {
  sandbox = await startSandbox();
  applyDeploymentSettings(sandbox.settings);
});
afterAll(() => sandbox.stop());

const brokers: BrokersAlias[] = [
  'xts',
  'multitrade',
  'PaperTrade',
  'Upstox',
  'Kotak',
  'AngleOne',
  'Zerodha',
  'Greek',
  'Kambala',
];

it.each(brokers)('the program finds every contract in the list of %s', async (broker) => {
  const { contracts } = sandbox.market;
  const ids = await Promise.all(contracts.map(({ symbol }) => getExchangeId(symbol, broker)));
  expect(ids).toEqual(contracts.map((contract) => contract.ids[broker]));
});

it('lists the coming weeks and two further months, from today on', async () => {
  const { indexContractExpirations } = await getInstrumentData();
  const days = (name: string) => indexContractExpirations[name]?.map(({ expiry }) => expiry.slice(5, 10));
  expect(days('NIFTY')).toEqual(['08-11', '08-18', '08-25', '09-01', '09-08', '09-29', '10-27']);
  expect(days('SENSEX')).toEqual(['08-13', '08-20', '08-27', '09-03', '09-10', '09-24', '10-29']);
  expect(days('RELIANCE')).toEqual(['08-25', '09-29']);
  expect(Object.keys(indexContractExpirations).sort()).toEqual(ExpiringInstrumentOptions.toSorted());
});

it('gives nothing to those who do not show both keys', async () => {
  const address = `${sandbox.settings.model.instrumentFolder}/weekly_instruments.json`;
  const headers = { 'x-api-key': sandbox.settings.model.instrumentAccessKeyId };
  expect((await fetch(address, { headers })).status).toBe(403);
});
