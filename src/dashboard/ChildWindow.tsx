import { type ReactNode, useEffectEvent, useState } from 'react';
import { createPortal } from 'react-dom';
import { useWhenChanged } from '../model/page';

interface ChildWindowProps {
  title: string;
  width: number;
  height: number;
  /** The user has closed the window, or the browser has not let it open. */
  onClose: () => void;
  children: ReactNode;
}

/** A browser window of its own in which a plain browser shows a part of the page. It closes with that part. */
export const ChildWindow = ({ title, width, height, onClose, children }: ChildWindowProps) => {
  const [body, setBody] = useState<HTMLElement>();
  const closed = useEffectEvent(onClose);

  // They only say how the window opens.
  useWhenChanged([], () => {
    const child = window.open('', '', `width=${width},height=${height}`);
    if (!child) {
      closed();
      return;
    }
    child.document.title = title;
    setBody(child.document.body);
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
  return body && createPortal(children, body);
};
