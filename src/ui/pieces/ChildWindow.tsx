import createCache, { type EmotionCache } from '@emotion/cache';
import { CacheProvider } from '@emotion/react';
import CssBaseline from '@mui/material/CssBaseline';
import { type ReactNode, useEffectEvent, useState } from 'react';
import { createPortal } from 'react-dom';
import { useWhenChanged } from '../../model/page';

interface ChildWindowProps {
  title: string;
  width: number;
  height: number;
  /** The user has closed the window, or the browser has not let it open. */
  onClose: () => void;
  children: ReactNode;
}

/** Gives the window the page's style sheets, and a place of its own for the styles of what is drawn in it. */
const carryStyles = ({ head }: Document): EmotionCache => {
  for (const sheet of document.querySelectorAll('link[rel=stylesheet], style[data-vite-dev-id]'))
    head.append(sheet.cloneNode(true));
  return createCache({ key: 'child', container: head });
};

/** A browser window of its own in which a plain browser shows a part of the page. It closes with that part. */
export const ChildWindow = ({ title, width, height, onClose, children }: ChildWindowProps) => {
  const [opened, setOpened] = useState<{ body: HTMLElement; styles: EmotionCache }>();
  const closed = useEffectEvent(onClose);

  // Title, width and height only say how the window opens.
  useWhenChanged([], () => {
    const child = window.open('', '', `width=${width},height=${height}`);
    if (!child) {
      closed();
      return;
    }
    child.document.title = title;
    setOpened({ body: child.document.body, styles: carryStyles(child.document) });
    const close = () => child.close();
    const onGone = () => closed();
    child.addEventListener('pagehide', onGone);
    window.addEventListener('pagehide', close);
    return () => {
      child.removeEventListener('pagehide', onGone);
      window.removeEventListener('pagehide', close);
      close();
    };
  });
  if (!opened) return null;
  return createPortal(
    <CacheProvider value={opened.styles}>
      <CssBaseline />
      {children}
    </CacheProvider>,
    opened.body,
  );
};
