import { useTheme } from '@mui/material/styles';
import { useSyncExternalStore } from 'react';
import { formatIST, indianCurrencyFormatter } from '../../model';
import { green, red } from '../../ui/page';
import type { MtmDay } from './MtmDay';

/** A label over a value. Its elements are plain ones, because it is drawn anew every second. */
export const Figure = ({ label, value, color }: { label: string; value: string; color?: string }) => {
  const { palette } = useTheme();
  return (
    <dl style={{ margin: 0, whiteSpace: 'nowrap', lineHeight: 1.4 }}>
      <dt style={{ fontSize: 11, color: palette.text.secondary }}>{label}</dt>
      <dd style={{ margin: 0, fontSize: 13, fontWeight: 600, color }}>{value}</dd>
    </dl>
  );
};

const money = (value: number | undefined) => (value ? indianCurrencyFormatter(value) : '-');
const clock = (time: number | undefined) => (time ? formatIST(time) : '-');

/** The day's present, highest and lowest MTM. These figures are always per second, whatever interval the chart has. */
export const MtmFigures = ({ history }: { history: MtmDay }) => {
  const { mode } = useTheme().palette;
  const current = useSyncExternalStore(history.subscribe, () => history.perSecond.last)?.value;
  const { high, low } = history.perSecond;
  const [profit, loss] = [green.E1(mode), red.E1(mode)];
  return (
    <>
      <Figure label="Current MTM" value={money(current)} color={current && current > 0 ? profit : loss} />
      <Figure label="High" value={money(high?.value)} color={profit} />
      <Figure label="Low" value={money(low?.value)} color={loss} />
      <Figure label="High Time" value={clock(high?.time)} />
      <Figure label="Low Time" value={clock(low?.time)} />
    </>
  );
};
