import { BrokerServerMapper } from '../../gateway';
import { type BrokerAccount, isOn } from '../../model';
import { withoutSlashes } from '../login/webLogins';
import type { AccountDraft, BrokerForm, FormPlace } from '../records';
import { isMarket, switchNames, textFieldsOf, textNames } from './brokerFields';

const edited = ['id', 'role', 'brokerServer', 'brokerName', ...textNames, ...switchNames];

export const trimmed = <Fields extends object>(fields: Fields): Fields =>
  Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [name, typeof value === 'string' ? value.trim() : value]),
  ) as Fields;

/** The form of an account that is saved already. */
export const loadBrokerIntoForm = (account: BrokerAccount): BrokerForm =>
  trimmed({
    ...Object.fromEntries(Object.entries(account).filter(([name]) => edited.includes(name))),
    brokerId: isMarket(account) ? account.marketUserId : account.interactiveUserId,
    hasStaticIp: Boolean(account.proxyConfig?.host),
    proxyConfig: account.proxyConfig && trimmed(account.proxyConfig),
  });

/** Another server brings its own addresses. The other fields stay as they were typed. */
export const handleBrokerServerChange = (form: BrokerForm, brokerServer: string): BrokerForm => {
  const server = BrokerServerMapper[brokerServer];
  return {
    ...form,
    brokerServer,
    brokerName: server?.brokerName,
    MarketUrl: server?.marketUrl ?? '',
    InteractiveUrl: server?.interactiveUrl,
  };
};

/**
 * A password or code secret that the chosen server's form does not show was typed or saved for another server, and this
 * one's login page must not get it. The empty text also takes it out of the saved account.
 */
const hiddenSecrets = (form: BrokerForm, place: FormPlace, present?: BrokerAccount): AccountDraft => {
  const isShown = (name: string) => textFieldsOf(form, place).some((field) => field.name === name);
  const isOfThisServer = present?.brokerServer === form.brokerServer;
  return Object.fromEntries(
    (['password', 'totp_secret'] as const)
      .filter((name) => !isShown(name))
      .map((name) => [name, isOfThisServer ? present?.[name] : form[name] && '']),
  );
};

const isDealer = (form: AccountDraft): boolean => isOn(form.isDealer) || isOn(form.isDealerClient);

/** Whether a form names the client of a saved account. A dealer's login stands for several, so it never does. */
const isSameClient = (form: BrokerForm, account: BrokerAccount, place: FormPlace): boolean => {
  const saved = loadBrokerIntoForm(account);
  const isAddressTyped = textFieldsOf(form, place).some(({ name }) => name === 'InteractiveUrl');
  return (
    saved.brokerServer === form.brokerServer &&
    saved.brokerId?.toLowerCase() === form.brokerId?.trim().toLowerCase() &&
    (!isAddressTyped || withoutSlashes(saved.InteractiveUrl) === withoutSlashes(form.InteractiveUrl)) &&
    !isDealer(form) &&
    !isDealer(account)
  );
};

/**
 * The saved account that a form belongs to. An account that is added a second time stays the same one. A second account
 * would double the client's orders, and a new one would begin at the multiplier 1.
 */
export const presentIn = (
  accounts: readonly BrokerAccount[],
  form: BrokerForm,
  place: FormPlace,
): BrokerAccount | undefined =>
  accounts.find((account) => (form.id ? account.id === form.id : isSameClient(form, account, place)));

/**
 * What is saved of a form. `present` is the account as it stands at this moment: while the form was open, a safe
 * exit may have switched it off, or a rule changed its multiplier.
 */
export const draftOf = (form: BrokerForm, place: FormPlace, present?: BrokerAccount): AccountDraft => {
  const { brokerId, hasStaticIp = Boolean(present?.proxyConfig?.host), role, ...typed } = form;
  const { proxyConfig, ...account }: AccountDraft = {
    ...present,
    ...typed,
    ...hiddenSecrets(form, place, present),
  };
  return {
    ...account,
    [isMarket(form) ? 'marketUserId' : 'interactiveUserId']: brokerId,
    MarketUrl: withoutSlashes((isMarket(form) ? form.MarketUrl : form.InteractiveUrl) ?? ''),
    InteractiveUrl: withoutSlashes(form.InteractiveUrl ?? ''),
    ...(hasStaticIp && { proxyConfig }),
    ...(place === 'list' && { tag: account.tag?.trim() || null, multiplier: account.multiplier ?? 1 }),
  };
};
