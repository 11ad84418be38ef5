import { BrokerServerMapper } from '../../gateway';
import { BrokersAlias, type ProxyConfig } from '../../model';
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

/** Whether the broker has an API of its own for prices. Until a server is chosen, the form assumes that. */
export const isMarket = ({ brokerServer }: BrokerForm): boolean =>
  !brokerServer || (BrokerServerMapper[brokerServer]?.isMarket ?? false);

/** The fields that a kind of broker needs for a login besides the user id, with the broker's names for them. */
type LoginFields = Partial<Record<(typeof textNames)[number], string>>;

const marketKeys = {
  MarketApiKey: 'Market Api Key',
  MarketSecretKey: 'Market Secret Key',
  MarketUrl: 'Market API Url',
};
const keys = { InteractiveApiKey: 'Interactive Api Key', InteractiveSecretKey: 'Interactive Secret Key' };
const url = { InteractiveUrl: 'Interactive API URL' };
const pin = { password: 'Password/Pin' };
const codeSecret = { totp_secret: 'TOTP Secret' };

const loginFields: Record<BrokersAlias, LoginFields> = {
  [BrokersAlias.XTS]: { ...marketKeys, ...keys, ...url },
  [BrokersAlias.MULTITRADE]: { ...keys, ...url },
  [BrokersAlias.GREEK]: {
    ...marketKeys,
    MarketApiKey: 'API Username',
    MarketSecretKey: 'API Password',
    ...url,
  },
  [BrokersAlias.UPSTOX]: keys,
  [BrokersAlias.Zerodha]: keys,
  [BrokersAlias.ANGLEONE]: { InteractiveApiKey: 'Api Key', InteractiveSecretKey: 'Secret Key', ...pin },
  [BrokersAlias.KOTAK]: {
    InteractiveSecretKey: keys.InteractiveSecretKey,
    marketUserId: 'Mobile No.',
    ...pin,
    ...codeSecret,
  },
  [BrokersAlias.KAMBALA]: {
    InteractiveSecretKey: 'Secret Code',
    MarketUrl: 'Authorize URL',
    ...url,
    ...pin,
    totp_secret: 'TOTP',
  },
  [BrokersAlias.PAPERTRADE]: {},
};

/** Further fields that single servers need. */
const moreAt: Record<string, LoginFields> = {
  'XTS-NirmalBang': pin,
  'XTS-OtherTOTP': { ...pin, ...codeSecret },
};

const HIDDEN = '••••••';

/** Placeholders that differ from the label. */
const placeholders: Partial<Record<string, (label: string) => string>> = {
  MarketApiKey: (label) => `Enter your ${label}`,
  InteractiveApiKey: () => 'Enter your Interactive Api Key',
  MarketSecretKey: () => HIDDEN,
  InteractiveSecretKey: () => HIDDEN,
  MarketUrl: (label) => `Enter your ${label.replace('Url', 'URL')}`,
  totp_secret: () => 'TOTP Secret',
};

const secrets = ['MarketSecretKey', 'InteractiveSecretKey', 'password', 'totp_secret'];

export const textFieldsOf = (form: BrokerForm, place: FormPlace): TextField[] => {
  // Until a server is chosen the form asks as XTS does.
  const { brokerServer = '', brokerName: kind = BrokersAlias.XTS } = form;
  const inList = place === 'list';
  const isKambala = kind === BrokersAlias.KAMBALA;
  const userId = inList || isKambala ? 'User ID' : 'Broker ID';
  const labels: LoginFields = {
    brokerId: kind === BrokersAlias.ANGLEONE ? 'Client Code' : userId,
    ...(inList && { tag: 'Alias' }),
    // On the set-up page, the keys of a Greek account have the same names as those of XTS.
    ...loginFields[kind === BrokersAlias.GREEK && !inList ? BrokersAlias.XTS : kind],
    ...moreAt[brokerServer],
  };
  return textNames.flatMap((name) => {
    const label = labels[name];
    if (!label) return [];
    const isOptional = name === 'tag' || (name === 'password' && inList && isKambala);
    const placeholder = placeholders[name]?.(label) ?? label;
    return [{ name, label, placeholder, isSecret: secrets.includes(name), isOptional }];
  });
};

export const hasBinaryV4 = ({ brokerServer = '', brokerName }: BrokerForm): boolean =>
  /xts/i.test(brokerServer) || brokerName === 'xts';

export const switchFieldsOf = (form: BrokerForm, place: FormPlace): SwitchField[] => {
  const inList = place === 'list';
  const isXts = /xts/i.test(form.brokerServer ?? '');
  const isGreek = /greek/i.test(form.brokerServer ?? '');
  const fields: (SwitchField | false)[] = [
    (isXts || isGreek) && { name: 'isDealer', label: 'Is Dealer' },
    (isXts || (isGreek && inList)) && { name: 'isClient', label: 'Is Client' },
    isXts && { name: 'isDealerClient', label: 'Is DMA' },
    inList && hasBinaryV4(form) && { name: 'isBinaryV4', label: 'Binary V4' },
    form.role === 'primary' && { name: 'isDirectCopy', label: 'Direct Family Execution' },
  ];
  return fields.filter((field) => field !== false);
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
