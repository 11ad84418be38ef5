import { maskSecrets } from './maskSecrets';
import type { GatewaySurroundings } from './records';

let surroundings: GatewaySurroundings | undefined;

/** Called once at the start of every process that asks brokers or the account service. */
export const connectGateway = (given: GatewaySurroundings): void => {
  surroundings = given;
};

export const outside = (): GatewaySurroundings => {
  if (!surroundings) throw new Error('The gateway is not connected yet.');
  return surroundings;
};

/** Writes a log line without its secrets. */
export const log = (level: 'info' | 'error', message: string, data: Record<string, unknown>): void =>
  writeLine(level, maskSecrets(message), maskSecrets(data));

/** Writes a line that holds no secrets any more. It never throws: a call must not fail because of its log line. */
export const writeLine: GatewaySurroundings['log'] = (level, message, data) => {
  try {
    outside().log(level, message, data);
  } catch (failure) {
    console.error('A log line could not be written:', maskSecrets(failure));
  }
};
