import { useQueryClient } from '@tanstack/react-query';
import {
  keepLaterChanges,
  loadBrokerAccounts,
  markBrokerEnableTriggered,
  useRefreshPrimaryBroker,
} from '../../execution/page';
import { isWebServer, type WebServer } from '../../gateway';
import type { BrokerAccount } from '../../model';
import { ipcBridge } from '../../shell/bridge/page';
import { askForCode, leaveForBroker, logFormSubmit, notifyFailedLogin } from '../login/loginSteps';
import { useWebLogins } from '../login/webLogins';
import type { AccountDraft, BrokerForm, FormPlace, SaveAccount, SaveReply } from '../records';
import { NO_TOKEN, savedAccountsIn } from '../replies';
import { savedAccounts } from '../savedAccounts';
import { draftOf, presentIn } from './formRecords';

/**
 * Gives the function that logs the account of a form in and saves it. It answers the user's accounts, or nothing
 * when the broker's own page has brought no code; the user then knows why.
 */
export const useBrokerSave = (place: FormPlace, saveAccount: SaveAccount) => {
  const cache = useQueryClient();
  const refreshPrimaryBroker = useRefreshPrimaryBroker();
  const webLogins = useWebLogins(saveAccount);
  const inList = place === 'list';

  const draftNow = (form: BrokerForm): AccountDraft => {
    // A new session ends the old one and closes its lines, which must raise no alarm.
    if (inList) markBrokerEnableTriggered(cache);
    return draftOf(form, place, presentIn(savedAccounts(cache), form, place));
  };

  /** The service may keep a session of Upstox or Zerodha without listing the accounts, which are then read here. */
  const withList = async (reply: SaveReply | undefined): Promise<SaveReply | undefined> =>
    reply?.isError || (reply && 'data' in reply && reply.data)
      ? reply
      : ((await loadBrokerAccounts(cache)) ?? reply);

  const openWebSession = async (
    form: BrokerForm,
    server: WebServer,
  ): Promise<BrokerAccount[] | undefined> => {
    const accountNow = () => ({ multiplier: 1, ...draftNow(form) });
    const account = accountNow();
    const login = webLogins[server](account);
    if (server === 'Upstox') logFormSubmit(server);
    const bridge = ipcBridge();
    if (!bridge) return void leaveForBroker(login, account);

    const code = await askForCode(bridge, login, account).catch(
      (failure) => void notifyFailedLogin(failure, server),
    );
    if (!code) return undefined;
    // The user may have been at the broker's page for minutes.
    const reply = await webLogins[server](accountNow()).openSession(code);
    if (server === 'Kambala')
      return savedAccountsIn(reply, inList ? NO_TOKEN : 'Failed to authenticate Kambala');
    return savedAccountsIn(inList ? await withList(reply) : reply, NO_TOKEN);
  };

  /**
   * After a failure the broker may have opened a new session and ended the old one. Either the page knows the new one, or
   * the account service, whose answer was lost.
   */
  const takeUpSession = (): void => {
    refreshPrimaryBroker(savedAccounts(cache));
    void loadBrokerAccounts(cache).then(
      (listed) => refreshPrimaryBroker(listed?.data),
      () => {},
    );
  };

  return async (form: BrokerForm): Promise<BrokerAccount[] | undefined> => {
    const { brokerServer } = form;
    const withLaterChanges = keepLaterChanges(cache);
    try {
      const accounts = isWebServer(brokerServer)
        ? await openWebSession(form, brokerServer)
        : savedAccountsIn(await saveAccount(draftNow(form)), NO_TOKEN);
      if (accounts) logFormSubmit(brokerServer);
      return accounts && withLaterChanges(accounts);
    } catch (failure) {
      takeUpSession();
      throw failure;
    }
  };
};
