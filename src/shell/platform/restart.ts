/** With this exit code the main process asks to be started again. */
export const RESTART = 75;
