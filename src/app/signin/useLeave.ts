import { useState } from 'react';
import { useNavigate } from 'react-router';

/**
 * Answers whether this screen is being left, and the function that opens another one in its place. The code of the
 * other screen may take a while to come. Until then this screen stays, and must not do its work a second time.
 */
export const useLeave = () => {
  const navigate = useNavigate();
  const [isLeaving, setLeaving] = useState(false);
  const leaveFor = (address: string): void => {
    setLeaving(true);
    navigate(address);
  };
  return [isLeaving, leaveFor] as const;
};
