import { useRef, useState } from 'react';

/** Keeps a second press of a button out for a while. */
export const usePause = () => {
  const [isPaused, setIsPaused] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const end = () => {
    clearTimeout(timer.current);
    setIsPaused(false);
  };
  /** Answers whether the press counts, and if so begins the pause after it. */
  const begin = (seconds: number): boolean => {
    if (isPaused) return false;
    if (seconds > 0) {
      setIsPaused(true);
      timer.current = setTimeout(end, seconds * 1000);
    }
    return true;
  };
  return { isPaused, begin, end };
};
