import { now } from './clock';

let keys = 0;

/**
 * The key of a notice that is shown also while another with the same words stands. The side windows may still show those of the
 * last page.
 */
export const freshKey = (): string => `notice-${now()}-${++keys}`;
