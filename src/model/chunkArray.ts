/** The most instruments that one XTS subscription or quote request takes. */
export const MAX_CHUNK_SIZE = 50;

/** Cuts the list into consecutive pieces of the given size. The last piece may be shorter. */
export const chunkArray = <Item>(list: readonly Item[], size: number): Item[][] =>
  Array.from({ length: Math.ceil(list.length / size) }, (_, piece) =>
    list.slice(piece * size, (piece + 1) * size),
  );
