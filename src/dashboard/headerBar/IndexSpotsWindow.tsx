import { useTheme } from '@mui/material/styles';
import { feedIndexIds } from '../../marketdata';
import { useContractQuote, useInstrumentOhlc } from '../../marketdata/page';
import { ExpiringInstrumentOptions, type InstrumentId, stocks } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { ChildWindow, green, red } from '../../ui/page';

interface IndexSpotRowProps {
  instrumentName: string;
  instrumentId: InstrumentId;
}

const IndexSpotRow = ({ instrumentName, instrumentId }: IndexSpotRowProps) => {
  const { palette } = useTheme();
  const { data: price = 0 } = useContractQuote(instrumentId);
  const day = useInstrumentOhlc(instrumentName).data?.data;
  const close = Number(day?.priceprevclose) || 0;
  const change = price - close;
  const isKnown = price !== 0 && close !== 0;
  return (
    <tr>
      <th>{instrumentName}</th>
      <td>{price ? price.toFixed(2) : '-'}</td>
      <td style={isKnown ? { color: (change > 0 ? green : red).E1(palette.mode) } : undefined}>
        {isKnown ? `${change.toFixed(2)} (${((Math.abs(change) / close) * 100).toFixed(2)}%)` : '-'}
      </td>
      <td>{day?.HIGH || day?.HP || '-'}</td>
      <td>{day?.LOW || day?.LP || '-'}</td>
    </tr>
  );
};

const styles = `
  table { width: 100%; border-spacing: 0; font-size: 13px }
  th, td { padding: 6px 10px; text-align: right; border-bottom: 1px solid #8883 }
  th:first-child { text-align: left }
`;

/** The indices with their day's figures, for a plain browser, which has no spot window. */
export const IndexSpotsWindow = ({ setOpen }: { setOpen: (isOpen: boolean) => void }) => {
  const { thirdPartyBroker } = useInstrumentStoreContext();
  const indices = ExpiringInstrumentOptions.filter((name) => !stocks.includes(name));
  return (
    <ChildWindow title="Index Spots" width={600} height={225} onClose={() => setOpen(false)}>
      <style>{styles}</style>
      <table>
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
