import { connectGateway } from '../../src/gateway';
import { nodeHttpClient } from '../../src/gateway/main';
import { applyDeploymentSettings } from '../../src/model';
import { type Sandbox, type SandboxOptions, startSandbox } from '../index';

/** Starts the sandbox and points the program of the same process at it. */
export const openSandbox = async (options?: SandboxOptions): Promise<Sandbox> => {
  const sandbox = await startSandbox(options);
  applyDeploymentSettings(sandbox.settings);
  connectGateway({ http: nodeHttpClient, log: () => {}, reportSubscriptionLimit: () => {} });
  return sandbox;
};
