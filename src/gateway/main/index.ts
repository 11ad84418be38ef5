import { createHttpClient } from './httpClient';

/** The HTTP client of the main process. It holds every connection that is kept open. */
export const nodeHttpClient = createHttpClient();
