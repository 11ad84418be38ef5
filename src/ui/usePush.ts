import { useEffect, useEffectEvent } from 'react';
import type { PushChannels } from '../shell';
import { ipcBridge, type PushListener } from '../shell/bridge/page';

/** Hears what the main process pushes while the component is mounted; nothing in a plain browser. */
export const usePush = <Channel extends keyof PushChannels>(
  channel: Channel,
  listener: (...values: PushChannels[Channel]) => void,
): void => {
  const onPush = useEffectEvent(listener);
  useEffect(() => {
    const heard: PushListener<Channel> = (_event, ...values) => onPush(...values);
    const bridge = ipcBridge();
    bridge?.on(channel, heard);
    return () => bridge?.off(channel, heard);
  }, [channel]);
};
