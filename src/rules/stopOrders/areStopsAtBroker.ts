import { type BrokerAccount, BrokersAlias, setting, type UserSettings } from '../../model';

/** A primary that takes no orders takes no stop orders either: then the program's own stop losses act. */
export const wantsStopsAtBroker = (settings: UserSettings | null | undefined): boolean =>
  setting(settings, 'sl_broker') && !setting(settings, 'disable_primary');

export const canHoldStops = (settings: UserSettings | null | undefined, primary: BrokerAccount): boolean =>
  !setting(settings, 'isPaperMode') && !primary.isPaperTrade && primary.brokerName === BrokersAlias.XTS;

/** Live, the stop losses of an XTS primary may stand at its broker, which then closes the positions itself. */
export const areStopsAtBroker = (
  settings: UserSettings | null | undefined,
  primary: BrokerAccount,
): boolean => wantsStopsAtBroker(settings) && canHoldStops(settings, primary);
