/** For how many milliseconds after a trade a broker's positions may lack it. The page's own orders tell of it meanwhile. */
export const LATE_POSITIONS_MS = {
  /** An exit waits no longer for positions that show all trades: a broker that is still behind is busy, or never shows them. */
  usual: 10_000,
  /** If the books have not shown by then that an exit has left nothing open, the trader is told that it may have. */
  named: 12_000,
  /** On a busy day. By positions that lack a trade, the page would close again what is closed already. */
  busy: 60_000,
  /** A broker that lists no positions at all, though some were open, may find them again within that. */
  unlisted: 300_000,
};
