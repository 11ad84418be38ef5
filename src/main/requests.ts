import { brokerRequests, callAPI, type HttpMethod } from '../gateway';
import type { OhlcRecord, XtsMarketLoginReply } from '../marketdata';
import { deployment } from '../model/deployment';
import { accountService } from '../shell/account';
import type { RequestChannels } from '../shell/channels';
import type { Platform } from '../shell/platform';
import { openBrokerLoginWindow } from './brokerLogin';
import { attemptSyncTime, fetchServerTime, getSystemPrivileges, openTimeSettings } from './clock';
import { keepInstrumentFile, keptInstrumentFile } from './instrumentFiles';
import { keepMtmRange, readMtmRanges } from './mtmRanges';
import { registerGroup } from './registerGroup';
import { deleteCred, getCred, writeCred } from './savedLogins';
import { checkWebAddress } from './webAddress';

/** The channels on which pages ask brokers, the account service and the operating system. */
export const registerIpcGroups = (platform: Platform): void => {
  loginRegister(platform);
  marketApiXtsRegister(platform);
  interactiveApiXtsRegister(platform);
  ohlcRegister(platform);
  userAuth(platform);
  desktopUtils(platform);
};

type Answers<Name extends keyof RequestChannels> = {
  [Channel in Name]: (
    ...values: Parameters<RequestChannels[Channel]>
  ) => Promise<ReturnType<RequestChannels[Channel]>>;
};

/** Answers each channel with the function of its name. */
const answer = <Name extends keyof RequestChannels>(platform: Platform, answers: Answers<Name>) => {
  for (const name of Object.keys(answers) as Name[])
    platform.handle(name, (_, ...values) => answers[name](...values));
};

const { authenticateInteractiveXts, ...accountRequests } = brokerRequests;

const loginRegister = (platform: Platform) =>
  registerGroup('loginRegister', () => {
    platform.handle('authenticateXts', async (_, { url, appKey, secretKey }) => ({
      data: await callAPI<XtsMarketLoginReply>({ url, data: { appKey, secretKey, source: 'WebAPI' } }),
    }));
    answer(platform, { authenticateInteractiveXts });
  });

const marketApiXtsRegister = (platform: Platform) =>
  registerGroup('marketApiXtsRegister', () => {
    const register = (
      name: 'fetchXtsQuotes' | 'fetchXtSubscribeInstrument' | 'fetchXtsUnSubscribeInstrument',
      method: HttpMethod,
    ) =>
      platform.handle(name, async (_, { marketUrl, reqPayload, authToken }) => ({
        data: await callAPI({ method, url: marketUrl, data: reqPayload, authToken }),
      }));
    register('fetchXtsQuotes', 'post');
    register('fetchXtSubscribeInstrument', 'post');
    register('fetchXtsUnSubscribeInstrument', 'put');
  });

const interactiveApiXtsRegister = (platform: Platform) =>
  registerGroup('interactiveApiXtsRegister', () => answer(platform, accountRequests));

const ohlcRegister = (platform: Platform) =>
  registerGroup('ohlcRegister', () =>
    platform.handle('fetchOHLCData', async (_, url) => ({
      data: await callAPI<OhlcRecord>({ method: 'get', url, data: {} }),
    })),
  );

const userAuth = (platform: Platform) => registerGroup('userAuth', () => answer(platform, accountService));

const desktopUtils = (platform: Platform) =>
  registerGroup('desktopUtils', () => {
    platform.handle('redirectToBrowser', async (_, address) => {
      checkWebAddress(address);
      await platform.openExternal(address);
    });
    platform.handle('open-time-settings', () => openTimeSettings(platform));
    platform.handle('getServerTime', async () => new Date(await fetchServerTime()).toISOString());
    platform.handle('get-system-privileges', getSystemPrivileges);
    platform.handle('attempt-sync-time', () => attemptSyncTime());
    platform.handle('redirectToTsBrowser', (_, request) => openBrokerLoginWindow(platform, request));
    platform.handle('pavona-saved', (_, command) => writeCred(command));
    platform.handle('get-pavona-saved', getCred);
    platform.handle('delete-pavona-saved', (_, email) => deleteCred(email));
    platform.handle('get-mtm-ranges', readMtmRanges);
    platform.handle('keep-mtm-range', (_, accountId, range) => keepMtmRange(accountId, range));
    platform.handle('fetchJson', (_, address) => fetchJson(address));
    answer(platform, { keepInstrumentFile, keptInstrumentFile });
  });

/** Content of an instrument file. Our credentials go to the host that keeps those files, and nowhere else. */
const fetchJson = async (address: string): Promise<unknown> => {
  const { instrumentFolder, instrumentAccessKeyId, instrumentAccessSecret } = deployment().model;
  const isFileStore = new URL(address).origin === new URL(instrumentFolder).origin;
  const reply = await fetch(
    address,
    isFileStore
      ? {
          headers: { 'x-api-key': instrumentAccessKeyId, 'x-api-secret': instrumentAccessSecret },
          redirect: 'error',
        }
      : {},
  );
  return reply.json();
};
