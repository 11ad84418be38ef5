/** What lies around a menu or a dialog. A click there only closes it. */
const SURROUNDINGS = '.MuiBackdrop-root, .MuiDialog-container';
/** A browser does not tell of a click on a disabled button, so the last one that it has told of may be long ago. */
const DOUBLE_CLICK_MS = 1000;

/**
 * Keeps the second click of a double click from what the first has brought under the pointer. It does not close a menu
 * or dialog that has just opened, and reaches nothing beneath one that has just closed: a button there may trade.
 */
export const keepDoubleClicks = (): void => {
  let chosenIn: Element | null = null;
  let chosenAt = 0;
  const follow = (event: MouseEvent) => {
    const target = event.target as Element;
    const isAround = target.matches(SURROUNDINGS);
    if (event.detail < 2) {
      // Whoever closes a menu by a click beside it may mean the next one for the button beneath.
      chosenIn = isAround ? null : target.closest('.MuiModal-root');
      chosenAt = event.timeStamp;
      return;
    }
    const hasClosed = chosenIn?.isConnected === false && event.timeStamp - chosenAt < DOUBLE_CLICK_MS;
    // A third click is meant.
    if (event.detail === 2 && (isAround || hasClosed)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  addEventListener('click', follow, { capture: true });
};
