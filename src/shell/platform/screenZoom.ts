import type { Engine } from './engine';

/** The width for which the dashboard is laid out. */
const FULL_WIDTH = 1920;
/** Below it the labels get hard to read. */
const LEAST_ZOOM = 0.8;

/**
 * A smaller screen shows the pages smaller, not less of them. This is the zoom to which Ctrl + 0 returns, and only the
 * engine's own settings page can change it.
 */
export const fitToScreen = async (engine: Engine, screenWidth: number): Promise<void> => {
  const zoom = Math.max(screenWidth / FULL_WIDTH, LEAST_ZOOM);
  if (zoom >= 1) return;
  await engine.runOnOwnPage('chrome://settings/appearance', `chrome.settingsPrivate.setDefaultZoom(${zoom})`);
};
