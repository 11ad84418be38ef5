import type { AppSettings } from '../app/settings';
import type { GatewaySettings } from '../gateway/settings';
import type { MarketDataSettings } from '../marketdata/settings';
import type { OrderUpdatesSettings } from '../orderupdates/settings';
import type { AccountServiceSettings } from '../shell/account/settings';
import type { LoggingSettings } from '../shell/logging/settings';
import type { ShellSettings } from '../shell/settings';
import type { ModelSettings } from './settings';

/** Addresses, keys and pass phrases of one installation. None of them has a value in the source. */
export interface DeploymentSettings {
  model: ModelSettings;
  gateway: GatewaySettings;
  marketData: MarketDataSettings;
  orderUpdates: OrderUpdatesSettings;
  account: AccountServiceSettings;
  logging: LoggingSettings;
  shell: ShellSettings;
  app: AppSettings;
}

/** Pages and workers get the settings in their global scope, before their first script. */
const scope = globalThis as { pavonaSettings?: DeploymentSettings };

/** Called once at the start of the main process, before anything asks for a setting. */
export const applyDeploymentSettings = (settings: DeploymentSettings): void => {
  scope.pavonaSettings = settings;
};

export const deployment = (): DeploymentSettings => {
  if (!scope.pavonaSettings) throw new Error('The deployment settings are not loaded yet.');
  return scope.pavonaSettings;
};
