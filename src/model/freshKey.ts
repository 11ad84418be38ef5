let keys = 0;

/** The key of a notice that is shown also while another with the same words stands. */
export const freshKey = (): string => `notice-${++keys}`;
