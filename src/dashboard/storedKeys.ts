import { plainEntry } from '../model/storedKey';
import type { BrokerColumnSetting, BrokerSummarySettings } from './records';

export const storedBrokerColumns = plainEntry<BrokerColumnSetting[]>('brokerwise_positions_columns');

export const storedBrokerSummary = plainEntry<BrokerSummarySettings>('brokerwise_summary_settings');
