import type { Engine } from './engine';

/** The width for which the dashboard is laid out. */
const FULL_WIDTH = 1920;
/** With a smaller zoom the labels would be hard to read. */
const LEAST_ZOOM = 0.8;

/**
 * Makes the pages smaller on a small screen, so that it still shows all of them. This changes the zoom to which
 * Ctrl + 0 returns, which only the engine's own settings page can do.
 */
export const fitToScreen = async (engine: Engine, screenWidth: number): Promise<void> => {
  const zoom = Math.max(screenWidth / FULL_WIDTH, LEAST_ZOOM);
  if (zoom >= 1) return;
  await engine.runOnOwnPage('chrome://settings/appearance', `chrome.settingsPrivate.setDefaultZoom(${zoom})`);
};
