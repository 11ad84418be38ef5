import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { readAccountBooks } from '../../execution/page';
import { createStandingNotice, registerCatchUp, renewLines } from '../../marketdata/page';
import { accountLabel, type BrokerAccount, now, within } from '../../model';
import { storyOf } from '../engines/heldPositions';

/** An index moves every second. */
const SILENT_SECONDS = 15;
/** On a holiday no new line helps: the waits between two renewals double up to this. */
const LONGEST_WAIT_SECONDS = 240;
const BOOKS_PATIENCE_MS = 3000;
const OPENS = 9 * 60 + 15;
const CLOSES = 15 * 60 + 30;

const isMarketOpen = (): boolean => {
  const time = new Date(now());
  const minute = time.getHours() * 60 + time.getMinutes();
  return time.getDay() % 6 !== 0 && minute >= OPENS && minute < CLOSES;
};

/**
 * A line can stay open and bring nothing, and a feed may never have begun. While positions are open and no price
 * moves, a notice stands and all lines are opened anew. Answers what is told of every price that has changed: a new
 * line to a market that stands brings the old prices once more.
 */
export const useSilenceWatch = (primary: BrokerAccount): (() => void) => {
  const cache = useQueryClient();
  const silentSeconds = useRef(0);
  const label = accountLabel(primary);
  useEffect(() => {
    const notice = createStandingNotice();
    const text = `${label}: no prices for ${SILENT_SECONDS} seconds, stop losses cannot act. Press (Ctrl + R)`;
    // A new line's prices come sooner than the books, and the trader may have closed at his broker meanwhile.
    const readBooks = () => within(BOOKS_PATIENCE_MS, readAccountBooks(cache, primary.id)).catch(() => {});
    const stopCatchingUp = registerCatchUp(readBooks);
    const renew = async () => {
      await readBooks();
      if (silentSeconds.current >= SILENT_SECONDS) renewLines();
    };
    let lastLook = now();
    let renewsAt = SILENT_SECONDS;
    const timer = setInterval(() => {
      const isClockRunning = now() !== lastLook;
      lastLook = now();
      // A line that has been found silent stays so when the books show that nothing is held.
      const isWatched =
        silentSeconds.current >= SILENT_SECONDS ||
        storyOf(cache, primary.id)?.some((row) => row.netQuantity !== 0);
      silentSeconds.current = isClockRunning && isMarketOpen() && isWatched ? silentSeconds.current + 1 : 0;
      if (silentSeconds.current < SILENT_SECONDS) {
        renewsAt = SILENT_SECONDS;
        return notice.takeDown();
      }
      if (!notice.isUp()) notice.show(text, label);
      if (silentSeconds.current < renewsAt) return;
      renewsAt += Math.min(renewsAt, LONGEST_WAIT_SECONDS);
      void renew();
    }, 1000);
    return () => {
      clearInterval(timer);
      stopCatchingUp();
      notice.takeDown();
    };
  }, [cache, primary.id, label]);
  return () => {
    silentSeconds.current = 0;
  };
};
