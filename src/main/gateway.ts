import { connectGateway } from '../gateway';
import { nodeHttpClient } from '../gateway/main';
import type { AppWindow } from '../shell/platform';

/** Gives the gateway its way to the outside, and passes its log lines and warnings on to the main page. */
export const connectMainGateway = (mainWindow: () => AppWindow | undefined): void =>
  connectGateway({
    http: nodeHttpClient,
    log: (level, message, data) => mainWindow()?.push('ErrorLog', { level, message, data }),
    reportSubscriptionLimit: (remainingLimit) =>
      mainWindow()?.push('xts-subscription-notify', {
        message: 'Please increase your XTS subscription or contact support.',
        remainingLimit,
      }),
  });
