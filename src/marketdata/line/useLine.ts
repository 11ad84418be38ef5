import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { type Line, type LinePlan, openLine } from './openLine';
import { type WatchedLine, watchLine } from './watchLine';

export interface AccountLine extends LinePlan, WatchedLine {
  /** Another session ends the connection and begins a new one. Without a session there is none. */
  session: string | null | undefined;
}

/** Holds a line to a broker while mounted. The plan is always the one last drawn; what is returned never changes. */
export const useLine = (plan: AccountLine): Line => {
  const cache = useQueryClient();
  const latest = useEffectEvent(() => plan);
  const current = useRef<Line>(undefined);
  const { session } = plan;

  useEffect(() => {
    if (!session) return;
    const read = () => latest();
    const line = openLine(read, watchLine(cache, read));
    current.current = line;
    return line.close;
  }, [cache, session]);

  const [line] = useState<Line>(() => ({
    isOpen: () => current.current?.isOpen() ?? false,
    send: (data) => current.current?.send(data),
    refused: () => current.current?.refused(),
    pricesCame: () => current.current?.pricesCame(),
  }));
  return line;
};
