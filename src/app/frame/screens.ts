import { type ComponentType, lazy } from 'react';

/** A screen whose code, with the libraries that only it needs, is loaded when it first shows. */
const whenShown = <Props extends object>(load: () => Promise<ComponentType<Props>>) =>
  lazy(async () => ({ default: await load() }));

export const RegisterForm = whenShown(async () => (await import('../signin/RegisterForm')).RegisterForm);
export const ForgotPasswordCard = whenShown(
  async () => (await import('../signin/ForgotPasswordCard')).ForgotPasswordCard,
);
export const EmailVerify = whenShown(async () => (await import('../signin/EmailVerify')).EmailVerify);

export const Dashboard = whenShown(async () => (await import('../../dashboard/page')).Dashboard);
export const InstrumentSelectionPanel = whenShown(
  async () => (await import('../../dashboard/page')).InstrumentSelectionPanel,
);

export const Home = whenShown(async () => (await import('../../brokers/page')).Home);
export const Broker = whenShown(async () => (await import('../../brokers/list/page')).Broker);
export const UpstoxRedirect = whenShown(async () => (await import('../../brokers/page')).UpstoxRedirect);
export const ZerodhaRedirect = whenShown(async () => (await import('../../brokers/page')).ZerodhaRedirect);
export const KambalaRedirect = whenShown(async () => (await import('../../brokers/page')).KambalaRedirect);
export const ContactSupportDialog = whenShown(
  async () => (await import('../../brokers/page')).ContactSupportDialog,
);
export const FamilyActions = whenShown(async () => (await import('./FamilyActions')).FamilyActions);

export const SettingStoreProvider = whenShown(
  async () => (await import('../settingsForm/SettingStoreProvider')).SettingStoreProvider,
);
export const SettingsForm = whenShown(
  async () => (await import('../settingsForm/SettingsForm')).SettingsForm,
);
export const Profile = whenShown(async () => (await import('../profile/Profile')).Profile);
