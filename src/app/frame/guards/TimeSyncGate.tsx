import { useEffect, useEffectEvent, useState } from 'react';
import { now } from '../../../model';
import type { SyncTimeResult, SystemPrivileges } from '../../../shell';
import { type IpcBridge, inDesktop, ipcBridge } from '../../../shell/bridge/page';
import { TimeSyncGateDialog } from './TimeSyncGateDialog';

interface TimeSyncState {
  status: 'checking' | 'ok' | 'blocked';
  /** The reference time as it was received, and the local one. */
  serverIso?: string;
  systemIso?: string;
  /** Not a number when the reference time could not be read. */
  diffSeconds?: number;
}

const MOST_SECONDS_APART = 300;

/** Compares the clock with the reference clock. If that clock cannot be asked, the user is let in. */
const checkClock = async (bridge: IpcBridge): Promise<TimeSyncState> => {
  let serverIso: string;
  try {
    serverIso = await bridge.invoke('getServerTime');
  } catch {
    return { status: 'ok' };
  }
  const local = now();
  const diffSeconds = Math.round(Math.abs(Date.parse(serverIso) - local) / 1000);
  if (diffSeconds <= MOST_SECONDS_APART) return { status: 'ok' };
  return { status: 'blocked', serverIso, systemIso: new Date(local).toISOString(), diffSeconds };
};

/** Keeps the user out while the computer's clock is wrong, because rules and orders go by it. */
const DesktopGate = ({ bridge }: { bridge: IpcBridge }) => {
  const [state, setState] = useState<TimeSyncState>({ status: 'checking' });
  const [privileges, setPrivileges] = useState<SystemPrivileges>();
  const [isRechecking, setIsRechecking] = useState(false);
  const [isAutoFixing, setIsAutoFixing] = useState(false);
  const [autoFixResult, setAutoFixResult] = useState<SyncTimeResult>();

  const check = async () => setState(await checkClock(bridge));

  const start = useEffectEvent(() => {
    void check();
    bridge
      .invoke('get-system-privileges')
      .catch(() => ({ isWindows: false, isAdmin: false }))
      .then(setPrivileges);
  });
  useEffect(() => start(), []);

  const recheck = async () => {
    setAutoFixResult(undefined);
    setIsRechecking(true);
    await check();
    setIsRechecking(false);
  };

  const autoFix = async () => {
    setAutoFixResult(undefined);
    setIsAutoFixing(true);
    try {
      setAutoFixResult(await bridge.invoke('attempt-sync-time'));
    } catch (failure) {
      setAutoFixResult({ ok: false, message: (failure as Error)?.message || 'Auto-fix failed.' });
    }
    setIsAutoFixing(false);
  };

  return (
    <TimeSyncGateDialog
      open={state.status === 'blocked'}
      diffSeconds={state.diffSeconds}
      rechecking={isRechecking}
      autoFixing={isAutoFixing}
      autoFixResult={autoFixResult}
      onOpenTimeSettings={() => void bridge.invoke('open-time-settings')}
      onRecheck={recheck}
      onAutoFix={privileges?.isWindows && privileges.isAdmin ? autoFix : undefined}
    />
  );
};

export const TimeSyncGateManager = () => {
  const bridge = ipcBridge();
  return inDesktop() && bridge ? <DesktopGate bridge={bridge} /> : null;
};
