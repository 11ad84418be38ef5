import { BrokerServerMapper } from '../../gateway';
import type { ProxyConfig } from '../../model';
import type { BrokerForm, FormPlace } from '../records';

export const textNames = [
  'brokerId',
  'tag',
  'MarketApiKey',
  'InteractiveApiKey',
  'MarketSecretKey',
  'InteractiveSecretKey',
  'MarketUrl',
  'InteractiveUrl',
  'marketUserId',
  'password',
  'totp_secret',
] as const;
export const switchNames = ['isDealer', 'isClient', 'isDealerClient', 'isBinaryV4', 'isDirectCopy'] as const;

interface TextField {
  name: (typeof textNames)[number];
  label: string;
  placeholder: string;
  isSecret?: boolean;
  isOptional?: boolean;
}

interface SwitchField {
  name: (typeof switchNames)[number];
  label: string;
}

export type FormErrors = Partial<Record<string, string>>;

const HIDDEN = '••••••';

/** Whether prices come through an API of their own. Until a server is chosen the form reckons with one. */
export const isMarket = ({ brokerServer }: BrokerForm): boolean =>
  !brokerServer || (BrokerServerMapper[brokerServer]?.isMarket ?? false);

const shown = <Field>(fields: (Field | false)[]): Field[] =>
  fields.filter((field): field is Field => field !== false);

export const textFieldsOf = (form: BrokerForm, place: FormPlace): TextField[] => {
  const { brokerServer: server = '', brokerName: kind = '' } = form;
  const inList = place === 'list';
  const isGreek = inList && kind === 'Greek';
  const isKambala = kind === 'Kambala';
  const isAngelOne = kind === 'AngleOne';
  const hasMarketKeys = isMarket(form) && !isKambala;
  const named = (label: string) => ({ label, placeholder: label });
  const secret = (label: string, placeholder = HIDDEN) => ({ label, placeholder, isSecret: true });

  const userLabel = inList || isKambala ? 'User ID' : 'Broker ID';
  const marketKeyLabel = isGreek ? 'API Username' : 'Market Api Key';
  const secretLabel = isAngelOne ? 'Secret Key' : 'Interactive Secret Key';
  return shown<TextField>([
    { name: 'brokerId', ...named(server === 'AngleOne' ? 'Client Code' : userLabel) },
    inList && { name: 'tag', ...named('Alias'), isOptional: true },
    hasMarketKeys && {
      name: 'MarketApiKey',
      label: marketKeyLabel,
      placeholder: `Enter your ${marketKeyLabel}`,
    },
    !(kind === 'Kotak' || isGreek || isKambala) && {
      name: 'InteractiveApiKey',
      label: isAngelOne ? 'Api Key' : 'Interactive Api Key',
      placeholder: 'Enter your Interactive Api Key',
    },
    hasMarketKeys && { name: 'MarketSecretKey', ...secret(isGreek ? 'API Password' : 'Market Secret Key') },
    !isGreek && { name: 'InteractiveSecretKey', ...secret(isKambala ? 'Secret Code' : secretLabel) },
    isKambala && { name: 'MarketUrl', label: 'Authorize URL', placeholder: 'Enter your Authorize URL' },
    hasMarketKeys && { name: 'MarketUrl', label: 'Market API Url', placeholder: 'Enter your Market API URL' },
    !['Zerodha', 'Upstox', 'AngleOne', 'Kotak'].includes(kind) && {
      name: 'InteractiveUrl',
      ...named('Interactive API URL'),
    },
    server === 'Kotak' && { name: 'marketUserId', ...named('Mobile No.') },
    ['XTS-NirmalBang', 'Kotak', 'Kambala', 'AngleOne', 'XTS-OtherTOTP'].includes(server) && {
      name: 'password',
      ...secret('Password/Pin', 'Password/Pin'),
      isOptional: inList && isKambala,
    },
    ['XTS-OtherTOTP', 'Kambala', 'Kotak'].includes(server) && {
      name: 'totp_secret',
      ...secret(server === 'Kambala' ? 'TOTP' : 'TOTP Secret', 'TOTP Secret'),
    },
  ]);
};

export const hasBinaryV4 = ({ brokerServer = '', brokerName }: BrokerForm): boolean =>
  /xts/i.test(brokerServer) || brokerName === 'xts';

export const switchFieldsOf = (form: BrokerForm, place: FormPlace): SwitchField[] => {
  const inList = place === 'list';
  const isXts = /xts/i.test(form.brokerServer ?? '');
  const isGreek = /greek/i.test(form.brokerServer ?? '');
  return shown<SwitchField>([
    (isXts || isGreek) && { name: 'isDealer', label: 'Is Dealer' },
    (isXts || (isGreek && inList)) && { name: 'isClient', label: 'Is Client' },
    isXts && { name: 'isDealerClient', label: 'Is DMA' },
    inList && hasBinaryV4(form) && { name: 'isBinaryV4', label: 'Binary V4' },
    form.role === 'primary' && { name: 'isDirectCopy', label: 'Direct Family Execution' },
  ]);
};

export const proxyFields: { name: string; part: keyof ProxyConfig; label: string; placeholder: string }[] = [
  { name: 'host', part: 'host', label: 'IP Address', placeholder: 'e.g. 192.168.1.1' },
  { name: 'port', part: 'port', label: 'Port', placeholder: 'e.g. 8080' },
  { name: 'username', part: 'username', label: 'Username', placeholder: 'Enter username' },
  { name: 'ippassword', part: 'password', label: 'Password', placeholder: HIDDEN },
];

const missing = (name: string, place: FormPlace): string => {
  if (name === 'marketUserId') return 'Mobile Number is required';
  const words = name.replace(/[A-Z]/g, ' $&');
  return `${place === 'list' ? words : words.replace(/\b\w/g, (letter) => letter.toUpperCase())} is required`;
};

/** The messages by field; none when the form can be saved. */
export const validateBrokerForm = (form: BrokerForm, place: FormPlace): FormErrors => {
  const required = textFieldsOf(form, place).filter(({ isOptional }) => !isOptional);
  const errors: FormErrors = {};
  for (const name of ['brokerServer' as const, ...required.map(({ name }) => name)]) {
    if (!form[name]) errors[name] = missing(name, place);
  }
  for (const { name, part, label } of form.hasStaticIp ? proxyFields : []) {
    if (!form.proxyConfig?.[part]) errors[name] = `${label} is required`;
  }
  return errors;
};
