import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import type { BrokerAccount } from '../../model';
import { ipcBridge } from '../../shell/bridge/page';
import type { BrokerRow } from '../brokerRows';
import { angelOneFormat } from './angelOneFormat';
import { messageIn } from './frames';
import { useMainProcessLine } from './mainProcessLine';
import { useBrokerStream } from './useBrokerStream';

/** Streams the orders of one AngelOne account. Its socket wants a header that only the main process can send. */
export const useAngleOneInteractive = (account: BrokerAccount): void => {
  const navigate = useNavigate();
  useEffect(() => {
    if (!ipcBridge()) void navigate('/not-allowed');
  }, [navigate]);

  const stream = useBrokerStream(account, angelOneFormat);
  const { id } = account;
  useMainProcessLine(account, ({ bridge, on, watch, session }) => {
    on(`onopen-${id}`, () => {
      watch.opened();
      stream.joined();
    });
    on(`onmessage-${id}`, (_event, text) => {
      const order = messageIn(text)?.orderData as BrokerRow | undefined;
      if (order?.symboltoken) stream.take('ORDER', order);
    });
    on(`onerror-${id}`, (_event, error) => console.error(`[${id}] AngelOne order socket`, error));
    on(`onClose-${id}`, (_event, { isLost }) => isLost && watch.lost());
    bridge.invoke('wsAngleOne', session, id).catch(watch.lost);
    return () => bridge.invoke('dcwsAngleOne', id);
  });
};
