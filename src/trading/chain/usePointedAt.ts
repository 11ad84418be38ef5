import { type RefObject, useEffect, useState } from 'react';

/** Whether the pointer rests on the element. */
export const usePointedAt = (element: RefObject<HTMLElement | null>): boolean => {
  const [isPointedAt, setIsPointedAt] = useState(false);
  useEffect(() => {
    const area = element.current;
    const enter = () => setIsPointedAt(true);
    const leave = () => setIsPointedAt(false);
    area?.addEventListener('pointerenter', enter);
    area?.addEventListener('pointerleave', leave);
    return () => {
      area?.removeEventListener('pointerenter', enter);
      area?.removeEventListener('pointerleave', leave);
    };
  }, [element]);
  return isPointedAt;
};
