import { now } from './clock';

let keys = 0;

/**
 * A new key for a notice, so that it is shown also while another notice with the same words stands. The time keeps it
 * apart from notices of the last page, which the side windows may still show.
 */
export const freshKey = (): string => `notice-${now()}-${++keys}`;
