import type { ReactNode } from 'react';

/** Stands here until the real settings store does. */
export const SettingStoreProvider = ({ children }: { children: ReactNode }) => children;
