import { deployment } from '../deployment';
import { pause } from '../pause';
import type { ContractExpirations, InstrumentData, InstrumentList } from '../records';
import { pauseWhenDue, whenIdle } from '../timeSlices';
import { filterExpiredContracts } from './contracts';
import {
  angleOneFormat,
  greekFormat,
  IndexedInstruments,
  type InstrumentFormat,
  kambalaFormat,
  kotakFormat,
  multiTradeFormat,
  upstoxFormat,
  xtsFormat,
  zerodhaFormat,
} from './instrumentList';
import { tellNewInstruments } from './instrumentNews';
import { keepFile, keptFile } from './keptFiles';

type Part = Partial<InstrumentData>;

/** One of the files that tell what the brokers list. */
interface SourceFile {
  name: string;
  read(file: Blob): Promise<Part>;
  /** What the program uses as long as the file is missing. */
  without(): Part;
}

const contractFile: SourceFile = {
  name: 'index_contract_expirations.json',
  read: async (file) => {
    const contracts: ContractExpirations = JSON.parse(await file.text()) ?? {};
    if (Object.keys(contracts).length === 0) throw new Error('The list is empty');
    return contractsIn(contracts);
  },
  without: () => contractsIn(null),
};

const contractsIn = (contracts: ContractExpirations | null): Part => ({
  indexContractExpirations: filterExpiredContracts(contracts),
});

const listFile = <Instrument extends object>(
  name: string,
  format: InstrumentFormat<Instrument>,
  partOf: (list: InstrumentList<Instrument>) => Part,
): SourceFile => ({
  name,
  read: async (file) => {
    const list = await readList(file, format);
    // An empty list must not replace the last good one.
    if (list.isEmpty) throw new Error('The list is empty');
    return partOf(list);
  },
  without: () => partOf(new IndexedInstruments(format)),
});

const sourceFiles = [
  contractFile,
  listFile('weekly_instruments.json', xtsFormat, (list) => ({ weeklyInstruments: list })),
  listFile('multi_trade_response_data.json', multiTradeFormat, (list) => ({ multiTradeInstruments: list })),
  listFile('filtered_output.json', upstoxFormat, (list) => ({ upstoxInstruments: list })),
  listFile('kotak_combined_filtered_data.json', kotakFormat, (list) => ({ kotakInstruments: list })),
  listFile('angleOne_filtered_data.json', angleOneFormat, (list) => ({ angleOneInstruments: list })),
  listFile('zerodha_filtered_data.json', zerodhaFormat, (list) => ({ zerodhaInstruments: list })),
  listFile('greek_filtered_data.json', greekFormat, (list) => ({ greekInstruments: list })),
  listFile('kambala_filtered_data.json', kambalaFormat, (list) => ({ kambalaInstruments: list })),
];

/** How long a server may take to begin its reply, and then to send a file over a slow line. */
const BEGIN_MS = 20_000;
const FILE_MS = 180_000;

const fetchInstrumentFile = async (address: string): Promise<Blob> => {
  const { instrumentAccessKeyId, instrumentAccessSecret } = deployment().model;
  const request = new AbortController();
  const within = <Part>(limit: number, part: Promise<Part>): Promise<Part> => {
    const late = new Error(`It did not come within ${limit / 1000} s`);
    const timer = setTimeout(() => request.abort(late), limit);
    return part.finally(() => clearTimeout(timer));
  };
  const reply = await within(
    BEGIN_MS,
    fetch(address, {
      mode: 'cors',
      headers: { 'x-api-key': instrumentAccessKeyId, 'x-api-secret': instrumentAccessSecret },
      // A redirect would take both keys to whatever host the answer names.
      redirect: 'error',
      signal: request.signal,
    }),
  );
  if (!reply.ok) throw new Error(`Failed to fetch ${address}: ${reply.statusText}`);
  return within(FILE_MS, reply.blob());
};

/** Bytes that are read at once, which takes a few milliseconds. */
const PIECE = 256 * 1024;

/** A file's text in pieces. The browser keeps the file outside the page, and the page reads on when it has time. */
async function* textOf(file: Blob): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  for (let start = 0; start < file.size; start += PIECE) {
    const piece = await file.slice(start, start + PIECE).arrayBuffer();
    yield decoder.decode(piece, { stream: true });
  }
}

const parseRows = <Row>(text: string): Row[] => {
  const rows: unknown = JSON.parse(text) || [];
  if (!Array.isArray(rows)) throw new SyntaxError('There is no list in it.');
  return rows;
};

/**
 * Reads a list without holding up the page. Its text is parsed in parts that end behind a "}". Where that is not
 * the end of a row, the part does not parse and waits for more. Every part but the first begins with a comma, so
 * a 0 goes before it and is dropped again.
 */
export const readList = async <Instrument>(
  file: Blob,
  format: InstrumentFormat<Instrument>,
): Promise<IndexedInstruments<Instrument>> => {
  const list = new IndexedInstruments(format);
  let text = '';
  let lengthToParse = PIECE;
  let placeholders = 0;
  for await (const piece of textOf(file)) {
    text += piece;
    if (text.length < lengthToParse) continue;
    await pauseWhenDue();
    const end = text.lastIndexOf('}') + 1;
    try {
      list.add(parseRows<Instrument>(`${text.slice(0, end)}]`).slice(placeholders));
      text = `[0${text.slice(end)}`;
      placeholders = 1;
      lengthToParse = PIECE;
    } catch {
      lengthToParse = 2 * text.length;
    }
  }
  list.add(parseRows<Instrument>(text).slice(placeholders));
  return list;
};

/** After this time the last good file is used until the new one has come. */
const LATE_MS = 5000;
const ASK_AGAIN_MS = 5000;
const LONGEST_WAIT_MS = 20_000;

const addressOf = ({ name }: SourceFile): string => `${deployment().model.instrumentFolder}/${name}`;

const readKept = async (source: SourceFile): Promise<Part | undefined> => {
  const file = await keptFile(addressOf(source));
  return file && source.read(file);
};

/**
 * Asks for a file until it has come, and gives its content to `serve`. If the file is late or a request fails, `serve`
 * first gets the content of the last good one; after a failure it gets nothing if there is none.
 */
const serveFile = async (source: SourceFile, serve: (part: Part | undefined) => void): Promise<void> => {
  let isServed = false;
  const serveKept = async (isLate: boolean) => {
    const kept = isServed ? undefined : await readKept(source).catch(() => undefined);
    if (isServed || (isLate && !kept)) return;
    isServed = true;
    serve(kept);
  };
  const late = setTimeout(() => void serveKept(true), LATE_MS);
  for (let wait = ASK_AGAIN_MS; ; wait = Math.min(2 * wait, LONGEST_WAIT_MS)) {
    try {
      const file = await fetchInstrumentFile(addressOf(source));
      const part = await source.read(file);
      isServed = true;
      serve(part);
      await whenIdle();
      return keepFile(addressOf(source), file);
    } catch (failure) {
      const reason = failure instanceof Error ? failure.message : failure;
      // The failure is reported once, not with every attempt of a day.
      if (wait === ASK_AGAIN_MS)
        console.error('Failed to fetch instrument data:', new Error(`${source.name}: ${reason}`));
      await serveKept(false);
      await pause(wait);
    } finally {
      clearTimeout(late);
    }
  }
};

/** Hears how many percent of the files have arrived. */
type OnProgress = (percentage: number) => void;

/**
 * Downloads all files at the same time; if one fails, the others are still used. Resolves once each file has come, has
 * failed or is replaced by the last good one. Whenever a file comes after that, `onNews` gets all data again.
 */
export const loadInstrumentFiles = (
  onProgress?: OnProgress,
  onNews?: (data: InstrumentData) => void,
): Promise<InstrumentData> =>
  new Promise((settle) => {
    let data = Object.assign({}, ...sourceFiles.map((source) => source.without())) as InstrumentData;
    const awaited = new Set(sourceFiles);
    const take = (source: SourceFile, part: Part | undefined) => {
      data = { ...data, ...part };
      if (awaited.size === 0) {
        if (part) onNews?.(data);
        return;
      }
      awaited.delete(source);
      if (part) onProgress?.(Math.round((1 - awaited.size / sourceFiles.length) * 100));
      if (awaited.size === 0) settle(data);
    };
    for (const source of sourceFiles) void serveFile(source, (part) => take(source, part));
  });

/** Indexes the lists while the page is idle, so that neither the first screen nor the first order waits for that. */
export const indexLists = async (data: InstrumentData): Promise<void> => {
  for (const list of Object.values(data)) {
    if (!(list instanceof IndexedInstruments)) continue;
    do await whenIdle();
    while (list.indexNextPart());
  }
};

let loaded: InstrumentData | undefined;
let loading: Promise<InstrumentData> | undefined;

/** The instruments, for callers that cannot wait. Nothing until the files have been read for the first time. */
export const loadedInstruments = (): InstrumentData | undefined => loaded;

const hold = (data: InstrumentData): InstrumentData => {
  loaded = data;
  void indexLists(data);
  return data;
};

const holdNews = (data: InstrumentData): void => {
  hold(data);
  tellNewInstruments();
};

/** The page's instruments: loaded once and shared by all callers. `onNewInstruments` tells of files that come late. */
export const getInstrumentData = async (onProgress?: OnProgress): Promise<InstrumentData> => {
  if (loaded) {
    onProgress?.(100);
    return loaded;
  }
  loading ??= loadInstrumentFiles(onProgress, holdNews).then((data) => loaded ?? hold(data));
  return loading;
};
