/** Gives the keyboard to the grid's cell around a control, so that the keys of the grid act on that row. */
export const focusCell = (control: Element): void =>
  control.closest<HTMLElement>('[role=gridcell]')?.focus({ preventScroll: true });
