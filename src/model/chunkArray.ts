/** The most instruments that one XTS subscription or quote request takes. */
export const MAX_CHUNK_SIZE = 50;

/** The list in consecutive pieces of that size, the last one shorter. */
export const chunkArray = <Item>(list: readonly Item[], size: number): Item[][] =>
  Array.from({ length: Math.ceil(list.length / size) }, (_, piece) =>
    list.slice(piece * size, (piece + 1) * size),
  );
