/** One bucket of the straddle chart; the last sample in it counts. Prices are 0 while unknown. */
export interface StraddleChartPoint {
  /** Start of the bucket, in seconds since 1970. */
  time: number;
  /** Call and put at the ATM strike together. */
  straddle: number;
  /** The straddle in percent of the spot. */
  atmPercent: number;
  atmStrike: number;
  ceQuote?: number;
  peQuote?: number;
  /** The spot stands in while there is no synthetic futures price. */
  synthetic: number;
  spot: number;
}

/** Which series the straddle chart shows. */
export interface SeriesVisibility {
  straddle: boolean;
  /** Markers where the ATM strike moved. */
  atmShift: boolean;
  spot: boolean;
  synthetic: boolean;
  atmPercent: boolean;
}
