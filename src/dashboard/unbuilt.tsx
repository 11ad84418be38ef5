import type { ReactNode } from 'react';

/** The parts of the dashboard that are still to be built. Whoever builds one takes its line away here. */

/** Counts the stored notices on the bell. */
export const ErrorNotificationCount = ({ children }: { children: ReactNode }) => children;

/** The dashboard's "Notifications" tab. */
export const ErrorNotificationListing = () => null;

/** The day's MTM, in a window that the page opens in a plain browser. */
export const MTMHistory = (_: { open: boolean; setOpen: (isOpen: boolean) => void }) => null;
