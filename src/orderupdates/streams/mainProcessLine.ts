import { useQueryClient } from '@tanstack/react-query';
import { useEffectEvent } from 'react';
import { type LineWatch, onRenewal, reportNoSession, watchLine } from '../../marketdata/page';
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
 * Has the main process hold an account's order socket, and open it again by itself. `connect` returns what closes the
 * socket. Without a session, and in a plain browser, there is no socket.
 */
export const useMainProcessLine = (
  account: BrokerAccount,
  connect: (line: MainProcessLine) => () => Promise<unknown>,
): void => {
  const cache = useQueryClient();
  const watched = useEffectEvent(() => ({ account, carries: 'order updates' as const }));
  const session = account.token?.interactive_token;
  const open = useEffectEvent((line: Omit<MainProcessLine, 'on'>) => {
    const { on, end } = listenTo(line.bridge);
    const disconnect = connect({ ...line, on });
    return () => {
      end();
      disconnect().catch((error) => console.error(error));
    };
  });
  useWhenChanged([session], () => {
    const bridge = ipcBridge();
    if (!bridge) return;
    if (!session) return reportNoSession(cache, () => watched());
    // The watch outlasts renewals, and so tells of an outage once.
    const line = { bridge, session, watch: watchLine(cache, () => watched()) };
    let close = open(line);
    const stopRenewing = onRenewal(() => {
      close();
      close = open(line);
    });
    return () => {
      stopRenewing();
      close();
      line.watch.end();
    };
  });
};
