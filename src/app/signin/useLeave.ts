import { useState } from 'react';
import { useNavigate } from 'react-router';

/**
 * Whether this screen is on its way out, and the function that opens another one in its place. The code of that one
 * may take a while to come. Until then this screen stays, and what it has done is not to be done again.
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
