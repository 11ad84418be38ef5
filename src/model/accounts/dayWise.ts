import type { QueryClient } from '@tanstack/react-query';
import { primaryBrokerKey } from '../keys';
import { BrokersAlias } from '../records';
import { userSettingsKey } from '../user/keys';
import { setting } from '../user/userSettings';

/** Their positions can be read with the position filter "Day Wise". The others always list all that is held. */
export const hasPositionFilter = (brokerName: BrokersAlias): boolean =>
  brokerName === BrokersAlias.XTS || brokerName === BrokersAlias.GREEK;

/** He can choose the filter only where the broker of his primary has it. */
export const isDayWise = (cache: QueryClient): boolean => {
  const primary = cache.getQueryData(primaryBrokerKey);
  const hasFilter = primary !== undefined && hasPositionFilter(primary.brokerName);
  return hasFilter && !setting(cache.getQueryData(userSettingsKey), 'isNetWise');
};
