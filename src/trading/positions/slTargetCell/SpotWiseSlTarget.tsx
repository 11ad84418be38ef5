import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { stopNaming } from '../../../execution/underway';
import { atmValuesKey } from '../../../marketdata';
import { tellPriceMissing, useSpotSlTarget, writeSpotLevel } from '../../../rules/page';
import type { PositionGridRow } from '../../records';
import { SelectAutocomplete, type SelectOptions } from '../SelectAutocomplete';
import { Frame, SHARES, useLevelInput, useWholeLots } from './levelCell';

const groups: SelectOptions<string>[] = [
  { heading: 'Exit', options: SHARES.map((value) => ({ value, text: value })) },
  {
    heading: 'Move',
    options: [
      { value: 'away_1', text: 'Away' },
      { value: 'close_1', text: 'Close' },
      { value: 'away_2', text: 'Away2' },
      { value: 'close_2', text: 'Close2' },
    ],
  },
  {
    heading: 'Add',
    options: SHARES.map((share) => ({ value: `${share} A`, text: share === 'M' ? share : `${share} A` })),
  },
];

/** What the closed list shows. It has no headings then, so "M A" tells an "M" that adds from one that exits. */
const textOf = (code: string): string => groups[1]?.options.find(({ value }) => value === code)?.text ?? code;

/** Sets at what price of its underlying's synthetic future a position is exited, added to or moved. */
export const SpotWiseSlTarget = ({ data }: { data: PositionGridRow }) => {
  const { instrumentId, instrument, tradingSymbol } = data;
  const cache = useQueryClient();
  const entry = useSpotSlTarget().data?.data.find((each) => each.instrumentId === instrumentId);
  const [code, setCode] = useState(entry?.qty ?? '1');
  const wholeLots = useWholeLots(data);

  const commit = (level: number): boolean => {
    if (level === 0) {
      writeSpotLevel(cache, instrumentId, null);
      return true;
    }
    const price = cache.getQueryData(atmValuesKey)?.[instrument]?.syntheticFuturesPrice;
    if (!price) {
      tellPriceMissing('SYNT_FUT');
      return false;
    }
    const type = level > price ? 'SL' : 'TARGET';
    writeSpotLevel(cache, instrumentId, { value: String(level), qty: code, instrumentId, type, instrument });
    stopNaming(cache, (open) => open.tradingSymbol === tradingSymbol);
    return true;
  };
  const input = useLevelInput(Number(entry?.value) || 0, commit);

  return (
    <Frame data-set={entry !== undefined}>
      <input aria-label="Synth. SL/Target" {...input} />
      <SelectAutocomplete
        label="Synth. SL/Target action"
        value={code}
        text={textOf(code)}
        groups={() => [...groups, { heading: 'Exit Qty', options: wholeLots() }]}
        onChange={(chosen) => {
          setCode(chosen);
          // At once: the cell may go before any pause has ended, and a standing level may be reached.
          if (entry) writeSpotLevel(cache, instrumentId, { ...entry, qty: chosen });
        }}
      />
    </Frame>
  );
};
