import type { InputEvent } from 'react';

/** A number field drops a comma: in an amount it parts thousands, but a multiplier of "1,5" would become 15. */
export const takeCommaAsPoint = (event: InputEvent<HTMLElement>): void => {
  if (!event.data.includes(',')) return;
  event.preventDefault();
  document.execCommand('insertText', false, event.data.replace(',', '.'));
};
