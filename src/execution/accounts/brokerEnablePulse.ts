import type { QueryClient } from '@tanstack/react-query';
import { isBrokerEnableTriggredKey } from '../../model/user/keys';

let lowering: ReturnType<typeof setTimeout> | undefined;

/**
 * Says for a while that the accounts are being changed: feeds and order streams that connect again meanwhile
 * do so without a notice. The last call decides when it ends.
 */
export const markBrokerEnableTriggered = (cache: QueryClient, milliseconds = 5000): void => {
  clearTimeout(lowering);
  cache.setQueryData(isBrokerEnableTriggredKey, true);
  lowering = setTimeout(() => cache.setQueryData(isBrokerEnableTriggredKey, false), milliseconds);
};
