/** One column of the accounts table in the broker positions window. */
export interface BrokerColumnSetting {
  field: string;
  headerName: string;
  /** Percentage of the table's width. */
  width: string;
  hide: boolean;
}

/** Which totals the summary bar of the broker positions window shows. */
export interface BrokerSummarySettings {
  showTotalMultiplier: boolean;
  showNetQty: boolean;
  showSell: boolean;
  showBuy: boolean;
  showTotalAvgVal: boolean;
  showTurnOver: boolean;
  showTotalPosValue: boolean;
  showPosValueCE: boolean;
  showPosValuePE: boolean;
  showPosValueDiff: boolean;
}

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
