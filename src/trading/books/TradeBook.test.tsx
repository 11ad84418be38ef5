// @vitest-environment jsdom
import { act, screen } from '@testing-library/react';
import { it, vi } from 'vitest';
import { openPage } from '../../dashboard/testing/openPage';
import { tradeBookKey } from '../../execution';
import { BrokersAlias } from '../../model';
import { TradeBook } from './TradeBook';

// A page without a width shows the first column alone.
vi.mock('../grid/DataGrid', async (original) => {
  const { DataGrid } = await original<typeof import('../grid/DataGrid')>();
  return {
    DataGrid: (props: Parameters<typeof DataGrid>[0]) => <DataGrid {...props} suppressColumnVirtualisation />,
  };
});

it('shows ids and quantities as each broker writes them, whatever account was shown first', async () => {
  const accounts = [
    { id: 1, role: 'primary', brokerName: BrokersAlias.XTS },
    { id: 2, brokerName: BrokersAlias.KAMBALA },
  ];
  const { cache, stores, close } = await openPage(<TradeBook />, { accounts });
  const ofPrimary = { AppOrderID: 1000000025, LastTradedQuantity: 65, OrderQuantity: 65 };
  const ofFamily = { norenordno: '10000000000024', fillshares: '130', qty: '195' };
  act(() => {
    cache.setQueryData(tradeBookKey(1), { data: { result: [ofPrimary] } } as never);
    cache.setQueryData(tradeBookKey(2), { data: [ofFamily] } as never);
  });
  await screen.findByText('1000000025', {}, { timeout: 10_000 });
  act(() => stores.instruments.setPositionBroker(accounts[1] as never));
  for (const text of Object.values(ofFamily)) await screen.findByText(text, {}, { timeout: 10_000 });
  close();
}, 30_000);
