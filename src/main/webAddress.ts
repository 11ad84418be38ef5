/** Fails for an address of this machine's files or of a program: pages give addresses that others have written. */
export const checkWebAddress = (address: string): void => {
  if (!URL.canParse(address) || !/^https?:$/.test(new URL(address).protocol))
    throw new Error('Only web addresses are opened.');
};
