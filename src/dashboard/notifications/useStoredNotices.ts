import { useRef, useState } from 'react';
import { NOTICE_STORED_EVENT, useWhenChanged } from '../../model/page';

/**
 * Reads something of the notification log, and again after every new notice. In a burst the loads do not pile up:
 * one runs, and one more follows the last notice.
 */
export const useStoredNotices = <Value>(load: () => Promise<Value>, initial: Value, failureText: string) => {
  const [value, setValue] = useState(initial);
  const [isLoading, setIsLoading] = useState(true);
  const loads = useRef({ isRunning: false, isWanted: false }).current;

  const reload = async () => {
    loads.isWanted = true;
    if (loads.isRunning) return;
    loads.isRunning = true;
    setIsLoading(true);
    while (loads.isWanted) {
      loads.isWanted = false;
      await load().then(setValue, (failure) => console.error(failureText, failure));
    }
    loads.isRunning = false;
    setIsLoading(false);
  };

  useWhenChanged([], () => {
    void reload();
    window.addEventListener(NOTICE_STORED_EVENT, reload);
    return () => {
      loads.isWanted = false;
      window.removeEventListener(NOTICE_STORED_EVENT, reload);
    };
  });
  return { value, isLoading, reload };
};
