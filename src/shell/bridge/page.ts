import type { FileLogger, IpcBridge } from './bridge';

export type { ChannelEvent, FileLogger, IpcBridge, PushListener } from './bridge';
export { showMessageBox } from './messageBox';

/** False in a plain browser, where the page does without the main process. */
export const inDesktop = (): boolean => globalThis.IN_DESKTOP_ENV === true;

/**
 * The bridge to the main process; undefined in a plain browser.
 *
 *     const desktop = ipcBridge();
 *     return desktop ? desktop.invoke('fetchUserSettings', { authToken }) : fetchUserSettings(…);
 */
export const ipcBridge = (): IpcBridge | undefined => globalThis.ipcBridge;

/** The text log files; undefined in a plain browser. */
export const fileLogger = (): FileLogger | undefined => globalThis.logger;
