/** Whether the focused element takes keys itself: fields and buttons, also those of a cell. */
export const isEditableElement = (element: Element | null): boolean =>
  element?.matches('input, select, textarea, button, [contenteditable=true], [role=combobox]') ?? false;
