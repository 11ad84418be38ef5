let isLeft = false;

/**
 * The order quantity's field is left without one, and shows the last one again. The press that has taken the focus away
 * was not meant for that: it counts as one without a quantity, until the next press or key.
 */
export const leaveEmpty = (): void => {
  isLeft = true;
  const end = () => {
    isLeft = false;
  };
  for (const next of ['pointerdown', 'keydown']) addEventListener(next, end, { capture: true, once: true });
};

export const wasLeftEmpty = (): boolean => isLeft;
