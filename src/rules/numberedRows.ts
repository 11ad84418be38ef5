/** The rows of a form, whose ids are their places: "1", "2", ... A form is never without a row. */
export const numberedRows = <Row extends { id: string }>(rows: readonly Row[], blank: Row): Row[] =>
  (rows.length > 0 ? rows : [blank]).map((row, place) => ({ ...row, id: String(place + 1) }));
