import { useTheme } from '@mui/material/styles';
import { feedIndexIds } from '../../marketdata';
import { useContractQuote, useInstrumentOhlc } from '../../marketdata/page';
import { ExpiringInstrumentOptions, type InstrumentId, stocks } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { green, red } from '../../ui/page';
import { ChildWindow } from '../ChildWindow';

interface IndexSpotRowProps {
  instrumentName: string;
  instrumentId: InstrumentId;
}

export const IndexSpotRow = ({ instrumentName, instrumentId }: IndexSpotRowProps) => {
  const { palette } = useTheme();
  const { data: price = 0 } = useContractQuote(instrumentId);
  const day = useInstrumentOhlc(instrumentName).data?.data;
  const close = Number(day?.priceprevclose) || 0;
  const change = price - close;
  return (
    <tr>
      <th>{instrumentName}</th>
      <td>{price ? price.toFixed(2) : '-'}</td>
      <td style={{ color: (change > 0 ? green : red).E1(palette.mode) }}>
        {close ? `${change.toFixed(2)} (${((Math.abs(change) / close) * 100).toFixed(2)}%)` : '-'}
      </td>
      <td>{day?.HIGH || day?.HP || '-'}</td>
      <td>{day?.LOW || day?.LP || '-'}</td>
    </tr>
  );
};

/** The page's own styles do not reach into the window. */
const styles = `
  body { margin: 0 }
  table { width: 100%; border-spacing: 0; font: 13px sans-serif; font-variant-numeric: tabular-nums }
  th, td { padding: 6px 10px; text-align: right; border-bottom: 1px solid #8883 }
  th:first-child { text-align: left }
`;

/** The indices with their day, where a plain browser has no spot window. */
export const IndexSpotsWindow = ({ setOpen }: { setOpen: (isOpen: boolean) => void }) => {
  const { palette } = useTheme();
  const { thirdPartyBroker } = useInstrumentStoreContext();
  const indices = ExpiringInstrumentOptions.filter((name) => !stocks.includes(name));
  return (
    <ChildWindow title="Index Spots" width={600} height={225} onClose={() => setOpen(false)}>
      <style>{`${styles} body { background: ${palette.background.default} }`}</style>
      <table style={{ color: palette.text.primary }}>
        <thead>
          <tr>
            {['Instrument Name', 'Spot Price', 'Change', 'High', 'Low'].map((title) => (
              <th key={title}>{title}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {indices.map((name) => (
            <IndexSpotRow
              key={name}
              instrumentName={name}
              instrumentId={feedIndexIds(thirdPartyBroker)[name] ?? ''}
            />
          ))}
        </tbody>
      </table>
    </ChildWindow>
  );
};
