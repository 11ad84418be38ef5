/** A script expression for a list of these JSON texts. The engine reads them much faster as JSON than as script. */
export const jsonList = (texts: string[]): string =>
  `JSON.parse('[${texts.join().replace(/[\\']/g, '\\$&')}]')`;
