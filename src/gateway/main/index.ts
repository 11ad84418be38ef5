import { createHttpClient } from './httpClient';

/** The HTTP client of the main process; every connection that is kept stands here. */
export const nodeHttpClient = createHttpClient();
