/** Fails for an address that opens a file or a program: pages pass on addresses that others have written. */
export const checkWebAddress = (address: string): void => {
  if (!URL.canParse(address) || !/^https?:$/.test(new URL(address).protocol))
    throw new Error('Only web addresses are opened.');
};
