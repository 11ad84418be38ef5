/** Runs in the page: the texts and field values in the parts of the page that are wider than the room they have. */
export const findClipped = (parts: string): string[] => {
  const isBox = (element: Element) => !['inline', 'contents'].includes(getComputedStyle(element).display);
  const isTextCut = (text: Node): boolean => {
    const range = document.createRange();
    range.selectNode(text);
    const { left, right, width } = range.getBoundingClientRect();
    for (let box = text.parentElement; box && width > 0; box = box.parentElement) {
      const room = box.getBoundingClientRect();
      const { textOverflow, paddingRight } = getComputedStyle(box);
      // The dots come as soon as the text reaches the padding.
      const padding = Number.parseFloat(paddingRight) * box.currentCSSZoom;
      const end = room.right - (textOverflow === 'ellipsis' ? padding : 0);
      if (isBox(box) && (left < room.left - 1 || right > end + 1)) return true;
      if (box.matches('td, .ag-cell, .MuiCard-root')) return false;
    }
    return false;
  };

  const clipped = new Set<string>();
  for (const part of document.querySelectorAll(parts)) {
    const texts = document.createTreeWalker(part, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode;
      if (!text.parentElement?.closest('legend') && isTextCut(text)) clipped.add(String(text.textContent));
    }
    for (const field of part.querySelectorAll<HTMLInputElement>('input:not([aria-hidden], [type=checkbox])'))
      if (field.value && field.scrollWidth > field.clientWidth) clipped.add(field.value);
  }
  return [...clipped];
};
