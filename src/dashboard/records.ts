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
