import type { SheetData } from 'write-excel-file/browser';

export type { Cell, SheetData } from 'write-excel-file/browser';

export interface SpreadsheetPage {
  name: string;
  rows: SheetData;
  /** Of the columns from the left, in characters. */
  widths?: number[];
}

/** Hands a spreadsheet with one page to the user as a download. */
export const downloadSheet = async (
  fileName: string,
  { name, rows, widths }: SpreadsheetPage,
): Promise<void> => {
  // Few trading days need the writer, so none loads it before the first export.
  const { default: writeXlsxFile } = await import('write-excel-file/browser');
  const columns = widths?.map((width) => ({ width }));
  await writeXlsxFile(rows, { sheet: name, columns }).toFile(fileName);
};
