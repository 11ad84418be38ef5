import type { QueryClient } from '@tanstack/react-query';
import { primaryBrokerKey } from '../keys';
import { BrokersAlias } from '../records';
import { userSettingsKey } from '../user/keys';
import { setting } from '../user/userSettings';

/** Whether the broker offers the position filter "Day Wise". The other brokers always list all that is held. */
export const hasPositionFilter = (brokerName: BrokersAlias): boolean =>
  brokerName === BrokersAlias.XTS || brokerName === BrokersAlias.GREEK;

/** Whether the trader has chosen "Day Wise". He can do so only where the primary's broker offers it. */
export const isDayWise = (cache: QueryClient): boolean => {
  const primary = cache.getQueryData(primaryBrokerKey);
  const hasFilter = primary !== undefined && hasPositionFilter(primary.brokerName);
  return hasFilter && !setting(cache.getQueryData(userSettingsKey), 'isNetWise');
};
