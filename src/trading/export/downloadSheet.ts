import type { SheetData } from 'write-excel-file/browser';

export type { Cell, SheetData } from 'write-excel-file/browser';

export interface SpreadsheetPage {
  name: string;
  rows: SheetData;
  /** Widths of the columns from the left, in characters. */
  widths?: number[];
}

/** Hands a spreadsheet with one page to the user as a download. */
export const downloadSheet = async (
  fileName: string,
  { name, rows, widths }: SpreadsheetPage,
): Promise<void> => {
  // The spreadsheet writer is needed on few trading days, so it is loaded with the first export.
  const { default: writeXlsxFile } = await import('write-excel-file/browser');
  const columns = widths?.map((width) => ({ width }));
  await writeXlsxFile(rows, { sheet: name, columns }).toFile(fileName);
};
