/** A caption that stands in its pool several times is drawn that much more often. */
export const times = (count: number, captions: string[]): string[] =>
  captions.flatMap((caption) => Array<string>(count).fill(caption));
