import { ensureBrowser } from './browser';

/** Some tests run in a real browser. */
export default (): void => void ensureBrowser();
