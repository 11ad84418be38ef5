import { deployment } from '../deployment';
import type { ContractExpirations, InstrumentData, InstrumentList } from '../records';
import { pauseWhenDue, whenIdle } from '../timeSlices';
import { defaultContractExpirations, filterExpiredContracts } from './contracts';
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

type MakeList = <Instrument extends object>(
  file: string,
  format: InstrumentFormat<Instrument>,
) => InstrumentList<Instrument> | Promise<InstrumentList<Instrument>>;

/** The lists of all brokers, each made from its file. */
const makeLists = async (make: MakeList): Promise<Omit<InstrumentData, 'indexContractExpirations'>> => {
  const [xts, multiTrade, upstox, kotak, angleOne, zerodha, greek, kambala] = await Promise.all([
    make('weekly_instruments.json', xtsFormat),
    make('multi_trade_response_data.json', multiTradeFormat),
    make('filtered_output.json', upstoxFormat),
    make('kotak_combined_filtered_data.json', kotakFormat),
    make('angleOne_filtered_data.json', angleOneFormat),
    make('zerodha_filtered_data.json', zerodhaFormat),
    make('greek_filtered_data.json', greekFormat),
    make('kambala_filtered_data.json', kambalaFormat),
  ]);
  return {
    weeklyInstruments: xts,
    multiTradeInstruments: multiTrade,
    upstoxInstruments: upstox,
    kotakInstruments: kotak,
    angleOneInstruments: angleOne,
    zerodhaInstruments: zerodha,
    greekInstruments: greek,
    kambalaInstruments: kambala,
  };
};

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
  const kept = 'caches' in globalThis ? await caches.open('instruments').catch(() => undefined) : undefined;
  const latest = () => kept?.match(address);
  const reply = await within(
    BEGIN_MS,
    fetch(address, {
      mode: 'cors',
      headers: { 'x-api-key': instrumentAccessKeyId, 'x-api-secret': instrumentAccessSecret },
      signal: request.signal,
    }),
  ).catch((failure: Error) => failure);
  // Without the list of instruments no exit leaves: that of the page before is better than none.
  if (reply instanceof Error || !reply.ok) {
    const earlier = await latest();
    if (earlier) return earlier.blob();
    throw reply instanceof Error ? reply : new Error(`Failed to fetch ${address}: ${reply.statusText}`);
  }
  const file = await within(FILE_MS, reply.blob());
  void kept?.put(address, new Response(file)).catch(() => {});
  return file;
};

/** Bytes that are read in one go: a few milliseconds' worth. */
const PIECE = 256 * 1024;

/** A file's text in pieces. The browser keeps the file itself outside the page, which reads on as it has time. */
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

/** Gets the share of the files that have arrived, 0 to 100. */
type OnProgress = (percentage: number) => void;

/** Downloads the files side by side; fails when any of them does. */
export const loadInstrumentFiles = async (onProgress?: OnProgress): Promise<InstrumentData> => {
  let begun = 0;
  let finished = 0;
  const load = async <Content>(name: string, read: (file: Blob) => Promise<Content>) => {
    begun++;
    try {
      const content = await read(await fetchInstrumentFile(`${deployment().model.instrumentFolder}/${name}`));
      onProgress?.(Math.round(((finished + 1) / begun) * 100));
      return content;
    } catch (error) {
      throw new Error(`${name}: ${error instanceof Error ? error.message : error}`);
    } finally {
      finished++;
    }
  };

  const [contracts, lists] = await Promise.all([
    load(
      'index_contract_expirations.json',
      async (file): Promise<ContractExpirations | null> => JSON.parse(await file.text()),
    ),
    makeLists((name, format) => load(name, (file) => readList(file, format))),
  ]);
  return { indexContractExpirations: filterExpiredContracts(contracts), ...lists };
};

/** The first screen does not wait for the indexes; they are made behind it, so that the first order need not. */
export const indexLists = async (data: InstrumentData): Promise<void> => {
  for (const list of Object.values(data)) {
    if (!(list instanceof IndexedInstruments)) continue;
    do await whenIdle();
    while (list.indexNextPart());
  }
};

/** No instruments, and the contracts that the program knows by itself. */
const withoutFiles = async (): Promise<InstrumentData> => ({
  indexContractExpirations: filterExpiredContracts(defaultContractExpirations),
  ...(await makeLists((_, format) => new IndexedInstruments(format))),
});

let loaded: InstrumentData | undefined;
let loading: Promise<InstrumentData> | undefined;
let hasFailed = false;

/** For what cannot wait: nothing until a load has succeeded. */
export const loadedInstruments = (): InstrumentData | undefined => loaded;

const startLoad = async (onProgress?: OnProgress): Promise<InstrumentData> => {
  try {
    loaded = await loadInstrumentFiles(onProgress);
    void indexLists(loaded);
    return loaded;
  } catch (error) {
    console.error('Failed to fetch instrument data:', error);
    hasFailed = true;
    return withoutFiles();
  } finally {
    loading = undefined;
  }
};

/** For a server that has failed before: an order that looks up its option must not go out much later. */
const SHORT_PATIENCE_MS = 3000;

const soon = (load: Promise<InstrumentData>): Promise<InstrumentData> =>
  Promise.race([
    load,
    new Promise<InstrumentData>((settle) => setTimeout(() => settle(withoutFiles()), SHORT_PATIENCE_MS)),
  ]);

/**
 * The page's instruments: loaded once and shared by all callers. After a failed load there are none; the next
 * call tries again.
 */
export const getInstrumentData = async (onProgress?: OnProgress): Promise<InstrumentData> => {
  if (loaded) {
    onProgress?.(100);
    return loaded;
  }
  loading ??= hasFailed ? soon(startLoad(onProgress)) : startLoad(onProgress);
  return loading;
};
