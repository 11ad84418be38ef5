import { useEffect, useState } from 'react';
import { useBrokerCredential } from '../execution/page';
import { createStandingNotice } from '../marketdata/page';
import { accountLabel, type BrokerAccount, type InstrumentData, takesPart } from '../model';
import { instrumentsOf } from '../model/page';

const MISSING =
  'the instrument files cannot be loaded, so positions are not known and stop losses cannot act. They are asked for until they come; a redirect to another address is refused';

/** Names accounts without an instrument list: they seem to hold nothing, and nobody would miss their stop losses. */
export const useMissingLists = (lists: InstrumentData | undefined, primary: BrokerAccount): void => {
  const { data: accounts } = useBrokerCredential();
  const [notice] = useState(createStandingNotice);
  useEffect(() => notice.takeDown, [notice]);
  useEffect(() => {
    if (!lists) return;
    // Family accounts do not take part in paper trading.
    const copying = primary.isPaperTrade ? undefined : accounts?.data;
    const family = copying?.filter(takesPart) ?? [];
    const trading = [primary, ...family.filter(({ role }) => role !== 'primary')];
    const lacking = trading.filter(({ brokerName }) => instrumentsOf(lists, brokerName).isEmpty);
    if (lacking.length === 0) notice.takeDown();
    else notice.show(MISSING, lacking.map(accountLabel).join(', '));
  }, [accounts, lists, primary, notice]);
};
