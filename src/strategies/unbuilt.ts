/** The strategy screens that are still to be built. Whoever builds one takes its line away here. */
export const CustomOrders = () => null;
export const PrebuiltStrategies = () => null;

/** The payoff of the open positions, in a window that the page opens in a plain browser. */
export const PayOffGraph = (_: { open: boolean; setOpen: (isOpen: boolean) => void }) => null;
