/** A text, or a whole number of more digits than a number can hold. */
const TEXT_OR_LONG_NUMBER = /"(?:[^"\\]|\\.)*"|(?<![\d.-])-?\d{16,}(?![\d.eE])/g;
const HAS_LONG_NUMBER = /(?:^|[:[,])\s*-?\d{16}/;

/**
 * The body of a reply: parsed when it is JSON, the text as it came otherwise. Order ids too long for a number
 * come out as text, since a rounded id would name another order.
 */
export const parseBody = (text: string, notJson: unknown = text): unknown => {
  try {
    return JSON.parse(HAS_LONG_NUMBER.test(text) ? quoteLongNumbers(text) : text);
  } catch {
    return notJson;
  }
};

const quoteLongNumbers = (json: string): string =>
  json.replace(TEXT_OR_LONG_NUMBER, (found) =>
    found.startsWith('"') || Number.isSafeInteger(Number(found)) ? found : `"${found}"`,
  );
