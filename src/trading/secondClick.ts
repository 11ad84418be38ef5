import type { MouseEvent } from 'react';

/** No system takes two clicks for a double click that lie further apart. */
const LONGEST_DOUBLE_CLICK_MS = 1000;

/** The last press of a row's button: its row, and when it was. */
let last: { row: Element | null; at: number } | undefined;

/**
 * Whether a press is the second half of a double click, and another row has moved under the pointer since the first. It
 * was meant for a row that has gone.
 */
export const isForGoneRow = ({ currentTarget, detail, timeStamp }: MouseEvent): boolean => {
  const row = currentTarget.closest('tr, [role="row"]');
  const isSecond = detail === 2 && last !== undefined && timeStamp - last.at < LONGEST_DOUBLE_CLICK_MS;
  const isStray = isSecond && row !== last?.row;
  last = { row, at: timeStamp };
  return isStray;
};
