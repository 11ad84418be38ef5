import { type BrokerAccount, BrokersAlias, setting, type UserSettings } from '../../model';

/** Live, the stop losses of an XTS primary may stand at its broker, which then closes the position itself. */
export const areStopsAtBroker = (
  settings: UserSettings | null | undefined,
  primary: BrokerAccount,
): boolean =>
  setting(settings, 'sl_broker') &&
  !setting(settings, 'isPaperMode') &&
  !primary.isPaperTrade &&
  primary.brokerName === BrokersAlias.XTS;
