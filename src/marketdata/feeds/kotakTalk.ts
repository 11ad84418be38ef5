import {
  type BrokerAccount,
  chunkArray,
  ExpiringInstrumentOptions,
  KotakInstrumentIds,
  now,
  stocks,
  tradesAtBse,
  VIXInstrumentIDs,
} from '../../model';
import type { Line } from '../line/openLine';
import type { PricedLeg } from '../pricedLegs';
import type { PricedOptions } from '../usePricedOptions';
import { DEFAULT_DIVIDERS, EXCHANGE_NAME_TO_ID } from './kotakPackets';

const BATCH_SIZE = 100;
const ACCEPTED = [1117, 1119];
const REFUSED = 1120;

interface KotakReply {
  message_code?: number | string;
  message?: string;
  exchanges?: Record<string, { divider?: number | string } | null>;
}

export const kotakCredential = ({ token }: BrokerAccount) => token?.sid || token?.interactive_token;

const itemOf = (market: 'cm' | 'fo', { underlying, id }: PricedLeg): string =>
  `${tradesAtBse(underlying) ? 'bse' : 'nse'}_${market}|${id}`;

const spotItems = (underlyings: string[]): string[] =>
  underlyings.flatMap((underlying) => {
    const id = KotakInstrumentIds[underlying];
    return id ? [itemOf('cm', { underlying, id })] : [];
  });

const indexItems = [
  ...spotItems(ExpiringInstrumentOptions.filter((name) => !stocks.includes(name))),
  `nse_cm|${VIXInstrumentIDs.Kotak}`,
];

/** The texts of Kotak's feed: the login, its reply, and requests for instruments, each made once in a connection. */
export class KotakTalk {
  /** By exchange id. What a login's reply says outlasts its connection. */
  readonly dividers: number[] = [...DEFAULT_DIVIDERS];
  /** What has been asked for on this connection; absent until its login is accepted. */
  #subscribed: Set<string> | undefined;

  logIn(line: Line, account: BrokerAccount): void {
    this.#subscribed = undefined;
    line.send(
      JSON.stringify({
        user: account.client_code || account.interactiveUserId || account.marketUserId || '',
        auth: kotakCredential(account),
        format: 'native_batch',
        source: 'NEOTRADEAPI',
        sdk_version: 1.1,
        sdk_date: new Date(now()).toISOString(),
      }),
    );
  }

  handleKotakTextMessage(line: Line, text: string, options: PricedOptions): void {
    for (const reply of repliesIn(text)) {
      const code = Number(reply?.message_code);
      if (ACCEPTED.includes(code)) {
        console.log('[KotakSubscription Socket]: Authenticated successfully');
        this.#takeDividers(reply?.exchanges ?? {});
        this.#subscribed ??= new Set();
        this.#subscribeKotakDefaults(line, options);
      } else if (code === REFUSED) {
        // If there is no message, only the code is logged: the rest of the reply may repeat the credential.
        console.error('[KotakSubscription Socket]: Auth failed:', reply?.message ?? code);
        line.refused();
      }
    }
  }

  subscribeOptions(line: Line, { chain, custom, positions }: PricedOptions): void {
    for (const legs of [[...chain, ...custom], positions]) {
      const items = legs.map((leg) => itemOf('fo', leg));
      this.#subscribeKotakTokens(line, 'subscribeScrips', items);
    }
  }

  #subscribeKotakDefaults(line: Line, options: PricedOptions): void {
    this.#subscribeKotakTokens(line, 'subscribeIndices', indexItems);
    this.#subscribeKotakTokens(line, 'subscribeScrips', spotItems(stocks));
    this.subscribeOptions(line, options);
  }

  #subscribeKotakTokens(line: Line, event: 'subscribeIndices' | 'subscribeScrips', items: string[]): void {
    const subscribed = this.#subscribed;
    if (!subscribed || !line.isOpen()) return;
    const fresh = items.filter((item) => !subscribed.has(item) && subscribed.add(item));
    for (const batch of chunkArray(fresh, BATCH_SIZE)) {
      line.send(JSON.stringify({ event, inputtoken: batch.join(','), ack_symbol: true }));
    }
  }

  #takeDividers(exchanges: NonNullable<KotakReply['exchanges']>): void {
    for (const [name, exchange] of Object.entries(exchanges)) {
      const id = EXCHANGE_NAME_TO_ID[name.toLowerCase()];
      const divider = Number(exchange?.divider);
      if (id !== undefined && divider) this.dividers[id] = divider;
    }
  }
}

const repliesIn = (text: string): (KotakReply | null)[] => {
  try {
    return [JSON.parse(text)].flat();
  } catch (error) {
    console.warn('[KotakSubscription Socket]: Failed to parse text message:', error);
    return [];
  }
};
