import { useEffect, useState } from 'react';

const PLACES = 2;

/** How each notice is told that its turn has come, the oldest first. The first ones are on the screen. */
const line: (() => void)[] = [];

const callNext = () => {
  for (const call of line.slice(0, PLACES)) call();
};

/** Whether a notice may show. One that stays open shows at once, and takes no place from the others. */
export const useTurn = (staysOpen: boolean): boolean => {
  const [isCalled, setIsCalled] = useState(false);
  useEffect(() => {
    if (staysOpen) return;
    const call = () => setIsCalled(true);
    line.push(call);
    callNext();
    return () => {
      line.splice(line.indexOf(call), 1);
      callNext();
    };
  }, [staysOpen]);
  return staysOpen || isCalled;
};
