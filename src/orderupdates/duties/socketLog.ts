import { fileLogger } from '../../shell/bridge/page';

/** Writes to the desktop program's log of sockets; a plain browser has none. */
export const logSocket = (line: string): void => fileLogger()?.binarySocketMessage(line, 'info');
