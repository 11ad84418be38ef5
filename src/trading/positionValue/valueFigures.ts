import type { BrokerMargins } from '../../execution';
import type { PositionValueSummary } from '../../rules';

export type PositionValueType = 'margin' | 'positionValue' | 'turnoverValue' | 'avgNetValue';

interface ValueType {
  label: string;
  value: PositionValueType;
  /** What the two parts of the total are. */
  parts: [string, string];
}

export const positionValueTypes: ValueType[] = [
  { label: 'Margin', value: 'margin', parts: ['Available', 'Utilized'] },
  { label: 'Pos. Value', value: 'positionValue', parts: ['CE', 'PE'] },
  { label: 'Turn over', value: 'turnoverValue', parts: ['Buy', 'Sell'] },
  { label: 'Net Value', value: 'avgNetValue', parts: ['CE', 'PE'] },
];

interface ValueFigures {
  total: number;
  value1: number;
  value2: number;
}

export const computePositionValueFigures = (
  type: PositionValueType,
  summary: PositionValueSummary | undefined,
  margins: BrokerMargins,
): ValueFigures => {
  const figures = (total: number, value1: number, value2: number) => ({ total, value1, value2 });
  if (!summary) return figures(0, 0, 0);
  switch (type) {
    case 'positionValue':
      return figures(summary.netValue, summary.netValueCE, summary.netValuePE);
    case 'turnoverValue':
      return figures(summary.turnOverValue, summary.turnOverValueBuy, summary.turnOverValueSell);
    case 'avgNetValue':
      return figures(summary.avgPosValue, summary.avgPosValueCE, summary.avgPosValuePE);
    case 'margin':
      return figures(Number(margins.total), Number(margins.available), Number(margins.utilized));
  }
};

/** How far calls and puts are apart, in percent of the smaller side. */
export const callPutDifference = ({ value1: calls, value2: puts }: ValueFigures): string =>
  (calls && puts ? ((calls - puts) / Math.min(calls, puts)) * 100 : 0).toFixed(2);

/** The booked value in percent of the margin. */
export const pointsOfMargin = ({ total }: ValueFigures, margins: BrokerMargins): string => {
  const margin = Number(margins.total);
  const points = (margin ? (total * 100) / margin : 0).toFixed(2);
  return points === '-0.00' ? '0.00' : points;
};
