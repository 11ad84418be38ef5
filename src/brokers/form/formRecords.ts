import { BrokerServerMapper } from '../../gateway';
import type { BrokerAccount } from '../../model';
import { withoutSlashes } from '../login/webLogins';
import type { AccountDraft, BrokerForm, FormPlace } from '../records';
import { isMarket, switchNames, textNames } from './brokerFields';

const edited = ['id', 'role', 'brokerServer', 'brokerName', ...textNames, ...switchNames];

const trimmed = <Fields extends object>(fields: Fields): Fields =>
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

/** Another server brings its own addresses; what was typed stays. */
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
 * What is saved of a form. `present` is the account as it stands at this moment: while the form was open, a safe
 * exit may have switched it off, or a rule changed its multiplier.
 */
export const draftOf = (form: BrokerForm, place: FormPlace, present?: BrokerAccount): AccountDraft => {
  const { brokerId, hasStaticIp, role, ...typed } = form;
  const { proxyConfig, ...account }: AccountDraft = { ...present, ...typed };
  return {
    ...account,
    [isMarket(form) ? 'marketUserId' : 'interactiveUserId']: brokerId,
    MarketUrl: withoutSlashes((isMarket(form) ? form.MarketUrl : form.InteractiveUrl) ?? ''),
    InteractiveUrl: withoutSlashes(form.InteractiveUrl ?? ''),
    ...(hasStaticIp && { proxyConfig }),
    ...(place === 'list' && { tag: form.tag?.trim() || null, multiplier: account.multiplier ?? 1 }),
  };
};
