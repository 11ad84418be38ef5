import Card from '@mui/material/Card';
import Divider from '@mui/material/Divider';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import type { ComponentProps, MouseEvent } from 'react';
import { XIcon } from '../../content/page';
import { useBrokerCredential } from '../../execution/page';
import { backupMtmHistoryKey, PAPER_ACCOUNT_ID } from '../../model';
import { useCacheEntry, useInstrumentStoreContext } from '../../model/page';
import { useMtmHistory } from '../../rules/page';
import { canShare, openInBrowser, shareAddress } from '../../ui/page';
import { useToday } from '../useToday';
import { Figure, MtmFigures } from './MtmFigures';
import { MtmHistoryChart } from './MtmHistoryChart';
import { useMtmDay } from './useMtmDay';

const ChartComponent = (chart: Omit<ComponentProps<typeof MtmHistoryChart>, 'interval'>) => (
  <Stack sx={{ height: 350, flexShrink: 0 }}>
    <MtmHistoryChart {...chart} interval="1 second" />
  </Stack>
);

/** The primary account's day, second by second, read from the page's own cache. */
export const MtmHistoryCard = () => {
  const { id, interactiveUserId } = useInstrumentStoreContext().primaryBroker;
  const { data: brokerData } = useBrokerCredential();
  const today = useToday();
  const { data } = useMtmHistory(today, id);
  const { data: backupData } = useCacheEntry(backupMtmHistoryKey(today, id));
  const history = useMtmDay(today, String(id), { data, backupData });

  const share = async ({ currentTarget }: MouseEvent) => {
    const { extremes, last } = history.perSecond;
    const address = await shareAddress({ ...extremes, current: last?.value });
    await openInBrowser(address, currentTarget.ownerDocument.defaultView!);
  };
  return (
    <Card sx={{ minHeight: 'calc(100vh - 16px)', m: 1, p: 1.5, gap: 1.5 }}>
      <Stack
        direction="row"
        sx={{ flexWrap: 'wrap', alignItems: 'center', justifyContent: 'space-between', gap: 1 }}
      >
        <Figure label="Broker" value={id === PAPER_ACCOUNT_ID ? 'Paper Trade' : (interactiveUserId ?? '')} />
        <MtmFigures history={history} />
        {canShare() && (
          <Tooltip title="Share to X (Twitter)">
            <IconButton size="small" onClick={share} sx={{ borderRadius: '50%' }}>
              <XIcon />
            </IconButton>
          </Tooltip>
        )}
      </Stack>
      <Divider />
      <ChartComponent history={history} broker={String(id)} brokerData={brokerData} />
    </Card>
  );
};
