/** The account service may give a setting back as a number, as text or as true, whatever was saved. */

/** Whether a switch is on: 1 as number or text, or true. */
export const isOn = (value: unknown): boolean => value === true || value === 1 || value === '1';

/** Whether anything is set: not missing, null, the empty text or the number 0. The text "0" is set. */
export const isValidValue = (value: unknown): boolean =>
  value !== undefined && value !== null && value !== '' && value !== 0;
