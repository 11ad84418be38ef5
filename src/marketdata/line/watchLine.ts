import type { QueryClient } from '@tanstack/react-query';
import { type BrokerAccount, isBrokerEnableTriggredKey, streamAccountLabel } from '../../model';
import { tellLostLine } from './lostLines';
import { priceLineLost, priceLineOpened } from './priceLine';
import { createStandingNotice } from './standingNotice';

/** A connection that has lasted so long was no mere flicker. */
const STEADY = 30_000;
const LOOK_AGAIN = 5000;
/** A broker that refuses a login ends the connection within this time. */
const ACCEPTED = 5000;

/** What the trader goes without while a line is down. */
export type Cargo = 'prices' | 'order updates' | 'prices and order updates';

export interface WatchedLine {
  account: BrokerAccount;
  carries: Cargo;
}

/** Hears how a line to a broker fares, and tells the trader when it fails. */
export interface LineWatch {
  opened(): void;
  /** The connection has ended unasked, or an attempt has failed. */
  lost(): void;
  /** The connection has ended, and the trader is told so in these words. */
  ended(trouble: string): void;
  /** The broker does not accept the login. */
  refused(): void;
  lacksSession(): void;
  pricesCame(): void;
  end(): void;
}

const LOST = 'The connection is down. If it stays so, regenerate token or press (Ctrl + R)';
const REFUSED = 'The broker has refused the login. Regenerate token';
const NO_SESSION = 'The account is not logged in at its broker. Generate token';

/** Tells of a line that lacks a session, unless the returned function is called soon because one has come. */
export const reportNoSession = (cache: QueryClient, line: () => WatchedLine): (() => void) => {
  const watch = watchLine(cache, line);
  const timer = setTimeout(watch.lacksSession, LOOK_AGAIN);
  return () => {
    clearTimeout(timer);
    watch.end();
  };
};

/** Has the standing notice tell of each outage, but at first not of a line that flickers. */
export const watchLine = (cache: QueryClient, line: () => WatchedLine): LineWatch => {
  const notice = createStandingNotice('connection');
  let openedAt: number | undefined;
  let isTold = false;
  let isShown = false;
  let later: ReturnType<typeof setTimeout> | undefined;
  let accepted: ReturnType<typeof setTimeout> | undefined;

  const hasPrices = () => line().carries !== 'order updates';
  const dropLater = () => {
    clearTimeout(later);
    later = undefined;
  };
  const tell = (trouble: string) => {
    dropLater();
    if (cache.getQueryData(isBrokerEnableTriggredKey)) {
      // Changing accounts ends connections, so only what is still wrong afterwards is told.
      later = setTimeout(tell, LOOK_AGAIN, trouble);
      return;
    }
    notice.show(trouble, streamAccountLabel(line().account));
    isTold = true;
    isShown = true;
  };
  const takeDown = () => {
    dropLater();
    notice.takeDown();
    isShown = false;
  };
  const end = () => {
    clearTimeout(accepted);
    if (openedAt !== undefined && performance.now() - openedAt >= STEADY) isTold = false;
    openedAt = undefined;
    if (hasPrices()) priceLineLost();
    tellLostLine(line().account.id);
  };
  const fail = (trouble: string) => {
    end();
    const text = `no ${line().carries}. ${trouble}`;
    if (!isTold) tell(text);
    // A line that came back for a moment has taken the notice away, and a dead one must not look alive.
    else if (!isShown) later ??= setTimeout(tell, STEADY, text);
  };

  return {
    opened: () => {
      openedAt = performance.now();
      if (!isTold) dropLater();
      if (hasPrices()) priceLineOpened();
      else accepted = setTimeout(takeDown, ACCEPTED);
    },
    lost: () => fail(LOST),
    ended: (trouble) => {
      end();
      tell(trouble);
    },
    refused: () => fail(REFUSED),
    lacksSession: () => fail(NO_SESSION),
    pricesCame: () => {
      // A batch may still bring prices of the connection that was lost.
      if (openedAt === undefined) return;
      takeDown();
    },
    end: () => {
      clearTimeout(accepted);
      takeDown();
    },
  };
};
