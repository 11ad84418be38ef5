/** Where a page can start. The first is the address that a start of the program prints. */
export const ADDRESSES = ['/', '/login', '/dashboard'] as const;
export type Address = (typeof ADDRESSES)[number];
