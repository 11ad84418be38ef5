import { useQueryClient } from '@tanstack/react-query';
import { useEffectEvent } from 'react';
import { type LineWatch, reportNoSession, useRenewals, watchLine } from '../../marketdata/page';
import type { BrokerAccount } from '../../model';
import { useWhenChanged } from '../../model/page';
import type { PushChannels } from '../../shell';
import { type IpcBridge, ipcBridge, type PushListener } from '../../shell/bridge/page';

/** Listens to pushes of the main process until `end` is called. */
export const listenTo = (bridge: IpcBridge) => {
  const ends: (() => void)[] = [];
  return {
    on: <Channel extends keyof PushChannels>(channel: Channel, listen: PushListener<Channel>): void => {
      bridge.on(channel, listen);
      ends.push(() => bridge.off(channel, listen));
    },
    end: (): void => {
      for (const end of ends) end();
    },
  };
};

interface MainProcessLine {
  bridge: IpcBridge;
  on: ReturnType<typeof listenTo>['on'];
  watch: LineWatch;
  session: string;
}

/**
 * Has the main process hold an account's order socket, and open it again by itself. `connect` returns what closes
 * it. Before the stream is ready, without a session, and in a plain browser there is none.
 */
export const useMainProcessLine = (
  account: BrokerAccount,
  { isReady }: { isReady: boolean },
  connect: (line: MainProcessLine) => () => Promise<unknown>,
): void => {
  const cache = useQueryClient();
  const watched = useEffectEvent(() => ({ account, carries: 'order updates' as const }));
  const session = account.token?.interactive_token;
  useWhenChanged([isReady, session, useRenewals()], () => {
    const bridge = ipcBridge();
    if (!bridge || !isReady) return;
    if (!session) return reportNoSession(cache, () => watched());
    const watch = watchLine(cache, () => watched());
    const { on, end } = listenTo(bridge);
    const disconnect = connect({ bridge, on, watch, session });
    return () => {
      end();
      watch.end();
      disconnect().catch((error) => console.error(error));
    };
  });
};
