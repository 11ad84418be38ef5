import { type ReactNode, type RefCallback, useCallback, useRef, useState } from 'react';
import { createPortal } from 'react-dom';

/**
 * Shows one panel in one of two places. It moves there as it is: mounted in each place, or mounted anew on its
 * way, the panel's rules would run twice or start again.
 */
export const useMovablePanel = (panel: ReactNode) => {
  const [host] = useState(() => {
    const element = document.createElement('div');
    element.style.display = 'contents';
    return element;
  });
  const home = useRef<HTMLElement | null>(null);

  const homeRef: RefCallback<HTMLElement> = useCallback(
    (place) => {
      home.current = place;
      place?.append(host);
    },
    [host],
  );
  /** Takes the panel from its home for as long as this place is there. */
  const guestRef: RefCallback<HTMLElement> = useCallback(
    (place) => {
      place?.append(host);
      return () => home.current?.append(host);
    },
    [host],
  );
  return { homeRef, guestRef, portal: createPortal(panel, host) };
};
