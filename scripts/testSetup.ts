// @ts-expect-error: it runs before anything that could check its types.
import { ensureBrowser } from './browser.mjs';

/** Some tests run in a real browser. */
export default (): void => void ensureBrowser();
