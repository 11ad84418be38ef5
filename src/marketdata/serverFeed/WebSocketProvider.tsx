import { useQueryClient } from '@tanstack/react-query';
import { createContext, type ReactNode, useContext, useEffect, useMemo, useRef, useState } from 'react';
import { ipcBridge } from '../../shell/bridge/page';
import { openServerFeed, type ServerFeedConnection } from './connection';

interface WebSocketContextValue {
  /** Unknown until the feed has been there once. */
  isConnected: boolean | undefined;
  sendMessage: (message: object | string) => void;
  connect: () => void;
  disconnect: () => void;
}

const WebSocketContext = createContext<WebSocketContextValue | null>(null);

/** Holds the feed of open interest and equilibrium prices. It exists on the desktop only. */
export const WebSocketProvider = ({ children }: { children: ReactNode }) => {
  const cache = useQueryClient();
  const [isConnected, setIsConnected] = useState<boolean>();
  const feed = useRef<ServerFeedConnection>(undefined);

  useEffect(() => {
    const bridge = ipcBridge();
    if (!bridge) return;
    const opened = openServerFeed(bridge, cache, setIsConnected);
    feed.current = opened;
    return opened.end;
  }, [cache]);

  const value = useMemo(
    () => ({
      isConnected,
      sendMessage: (message: object | string) => feed.current?.send(message),
      connect: () => feed.current?.connect(),
      disconnect: () => feed.current?.disconnect(),
    }),
    [isConnected],
  );
  return <WebSocketContext value={value}>{children}</WebSocketContext>;
};

export const useWebSocketContext = (): WebSocketContextValue => {
  const value = useContext(WebSocketContext);
  if (!value) throw new Error('useWebSocketContext must be used within a WebSocketProvider');
  return value;
};
