/** A code as it stands in its boxes, without gaps, and the box that comes next. */
export interface CodeEntry {
  code: string;
  focus: number;
}

const entry = (code: string, focus: number, length: number): CodeEntry => ({
  code,
  focus: Math.min(focus, length - 1),
});

/** Pastes a text from the box on, or from the first empty box before it. The text replaces all that follows. */
export const pasteInto = (code: string, box: number, pasted: string, length: number): CodeEntry => {
  const next = code.slice(0, box) + pasted;
  return entry(next.slice(0, length), next.length, length);
};

/** `text` is what the box holds after the user has typed into it. */
export const typeInto = (code: string, box: number, text: string, length: number): CodeEntry => {
  const before = code[box] ?? '';
  if (text === '') {
    const isLast = box === code.length - 1;
    return entry(code.slice(0, box) + code.slice(box + 1), isLast ? Math.max(box - 1, 0) : box, length);
  }
  // With two characters in the box, the new one was typed beside the old one.
  const typed = text.length === 2 ? text.replace(before, '') : text;
  if (typed.length > 1) return pasteInto(code, box, typed, length);
  const place = Math.min(box, code.length);
  return entry(code.slice(0, place) + typed + code.slice(place + 1), place + 1, length);
};
