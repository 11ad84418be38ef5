import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { openHeldSocket } from './heldSocket';
import { type Line, type LinePlan, openLine } from './openLine';
import { openSocket } from './socket';
import { reportNoSession, type WatchedLine, watchLine } from './watchLine';

export interface AccountLine extends LinePlan, WatchedLine {
  /** A new session gets a new connection. Without a session there is none, and the user is told. */
  session: string | null | undefined;
  /** False while no connection is wanted. */
  isWanted?: boolean;
}

/** Holds a line to a broker while mounted. The plan last drawn always counts, and the returned object never changes. */
export const useLine = (plan: AccountLine): Line => {
  const cache = useQueryClient();
  const latest = useEffectEvent(() => plan);
  const current = useRef<Line>(undefined);
  const { session, isWanted = true } = plan;

  useEffect(() => {
    if (!isWanted) return;
    const read = () => latest();
    if (!session) return reportNoSession(cache, read);
    // Order updates come in bursts, so a worker holds their socket. A feed's prices take the shortest way.
    const open = read().carries === 'prices' ? openSocket : openHeldSocket;
    const line = openLine(read, watchLine(cache, read), open);
    current.current = line;
    return line.close;
  }, [cache, session, isWanted]);

  const [line] = useState<Line>(() => ({
    isOpen: () => current.current?.isOpen() ?? false,
    send: (data) => current.current?.send(data),
    refused: () => current.current?.refused(),
    pricesCame: () => current.current?.pricesCame(),
  }));
  return line;
};
