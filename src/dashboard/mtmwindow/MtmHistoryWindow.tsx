import Divider from '@mui/material/Divider';
import Stack from '@mui/material/Stack';
import { replaceEqualDeep } from '@tanstack/react-query';
import { memo, useCallback, useRef, useState } from 'react';
import { PAPER_ACCOUNT_ID, type ShownAccount } from '../../model';
import { ipcBridge } from '../../shell/bridge/page';
import type { MtmChartWindowData } from '../../shell/records';
import { canShare, usePush } from '../../ui/page';
import { ChoiceSelect } from '../ChoiceSelect';
import { useToday } from '../useToday';
import { MtmFigures } from './MtmFigures';
import { MtmHistoryChart } from './MtmHistoryChart';
import { useMtmDay } from './useMtmDay';

const INTERVALS = [
  '1 second',
  '5 seconds',
  '10 seconds',
  '15 seconds',
  '30 seconds',
  '45 seconds',
  '1 minute',
  '2 minutes',
  '3 minutes',
  '5 minutes',
  '10 minutes',
  '15 minutes',
  '30 minutes',
  '45 minutes',
  '1 hour',
];

type Feed = Omit<MtmChartWindowData, 'theme'>;

/** What the main page has sent last, and of which account its lists are. */
interface Heard extends Omit<Feed, 'primaryBroker'> {
  accountId: string;
}

const listOf = <Item,>(list: Item[] | undefined): Item[] => (Array.isArray(list) ? list : []);

/** Most pushes bring nothing new. Equal parts stay the same objects, so that nothing is drawn for them. */
const hear = (before: Heard, { primaryBroker, brokerData, data, backupData }: Feed): Heard =>
  replaceEqualDeep(before, {
    accountId: primaryBroker ? String(primaryBroker.id) : before.accountId,
    brokerData: Array.isArray(brokerData?.data) ? brokerData : before.brokerData,
    data: listOf(data),
    backupData: listOf(backupData),
  });

interface AccountSelectProps {
  accounts: ShownAccount[] | undefined;
  accountId: string;
  onChoose: (accountId: string) => void;
}

const AccountSelect = memo(({ accounts = [], accountId, onChoose }: AccountSelectProps) => {
  const primaryFirst = accounts.toSorted(
    (one, other) => +(other.role === 'primary') - +(one.role === 'primary'),
  );
  const byId = new Map(primaryFirst.map((account) => [String(account.id), account]));
  const choose = (id: string) => {
    onChoose(id);
    ipcBridge()?.send('mtmhistory-window-selectedBroker', byId.get(id)!.id);
  };
  return (
    <ChoiceSelect
      name="Account"
      value={byId.has(accountId) ? accountId : ''}
      choices={[...byId.keys()]}
      labelOf={(id) => byId.get(id)?.interactiveUserId || byId.get(id)?.marketUserId || ''}
      onChoose={choose}
      sx={{ minWidth: 90 }}
    />
  );
});

const NoArrow = () => null;

const IntervalSelect = memo(
  ({ value, onChoose }: { value: string; onChoose: (interval: string) => void }) => (
    <ChoiceSelect
      name="Interval"
      value={value}
      choices={INTERVALS}
      onChoose={onChoose}
      IconComponent={NoArrow}
      sx={{ '&& .MuiSelect-select.MuiSelect-select': { pr: 1.25 } }}
    />
  ),
);

/** The day's MTM of the account that the user chooses, fed by the main page. */
export const MtmHistoryWindow = (start: Feed) => {
  const [heard, setHeard] = useState(() => hear({ accountId: '' }, start));
  const [accountId, setAccountId] = useState(heard.accountId);
  const [interval, setChosenInterval] = useState('5 minutes');
  const chosenId = useRef<string>(undefined);
  const choose = useCallback((id: string) => {
    chosenId.current = id;
    setAccountId(id);
  }, []);
  usePush('receive-in-mtmhistory-window', (feed) => {
    if (!feed) return;
    if (feed.primaryBroker) setAccountId(String(feed.primaryBroker.id));
    const next = hear(heard, feed);
    if (next !== heard) setHeard(next);
    // A main page that has been reloaded, or has left paper trading, knows nothing of the choice.
    if (chosenId.current && ![heard.accountId, chosenId.current].includes(next.accountId))
      ipcBridge()?.send('mtmhistory-window-selectedBroker', chosenId.current);
  });
  const history = useMtmDay(useToday(), accountId, heard.accountId === accountId ? heard : {});

  return (
    <div style={{ display: 'flex', flexDirection: 'column', gap: 10, height: '100vh', padding: '12px 17px' }}>
      <Stack
        direction="row"
        sx={{ flexWrap: 'wrap', alignItems: 'center', justifyContent: 'space-between', gap: 1 }}
      >
        {accountId !== '' && accountId !== String(PAPER_ACCOUNT_ID) && (
          <AccountSelect accounts={heard.brokerData?.data} accountId={accountId} onChoose={choose} />
        )}
        <IntervalSelect value={interval} onChoose={setChosenInterval} />
        <MtmFigures history={history} />
      </Stack>
      <Divider />
      <MtmHistoryChart
        history={history}
        broker={accountId}
        brokerData={heard.brokerData}
        interval={interval}
        isShared={canShare()}
      />
    </div>
  );
};
