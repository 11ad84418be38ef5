let isLeft = false;

/**
 * Called when the field of the order quantity is left empty, and shows the last quantity again. The press that took the
 * focus away was not meant for that one: it counts as one without a quantity, until the next press or key.
 */
export const leaveEmpty = (): void => {
  isLeft = true;
  const end = () => {
    isLeft = false;
  };
  for (const next of ['pointerdown', 'keydown']) addEventListener(next, end, { capture: true, once: true });
};

export const wasLeftEmpty = (): boolean => isLeft;
