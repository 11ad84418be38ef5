import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const run = promisify(execFile);
let isReported = false;

/**
 * Puts the engine's window of this title above all others, or takes it back. The engine cannot do that
 * itself, so the window manager is asked. Where that is not possible the window stays an ordinary one.
 */
export const keepAbove = async (engineId: number, title: string, on: boolean): Promise<void> => {
  try {
    if (process.platform === 'win32') await askWindows(engineId, title, on);
    else if (process.platform === 'linux' && process.env.DISPLAY) await askWindowManager(engineId, title, on);
  } catch (error) {
    if (!isReported) console.warn('Windows cannot be kept on top here:', String(error));
    isReported = true;
  }
};

const askWindowManager = async (engineId: number, title: string, on: boolean) => {
  const { stdout } = await run('wmctrl', ['-lp']);
  for (const line of stdout.split('\n')) {
    const [, id, owner, shownTitle] = /^(\S+) +\S+ +(\d+) +\S+ (.*)$/.exec(line) ?? [];
    if (id && Number(owner) === engineId && shownTitle === title)
      await run('wmctrl', ['-i', '-r', id, '-b', `${on ? 'add' : 'remove'},above`]);
  }
};

/** The title goes in as a value of the environment, so that it can never be read as a command. */
const askWindows = (engineId: number, title: string, on: boolean) =>
  run('powershell', ['-NoProfile', '-Command', SET_TOPMOST], {
    windowsHide: true,
    env: {
      ...process.env,
      PAVONA_ENGINE: String(engineId),
      PAVONA_TITLE: title,
      PAVONA_ABOVE: on ? '-1' : '-2',
    },
  });

const SET_TOPMOST = `
$user32 = Add-Type -PassThru -Name User32 -Namespace Pavona -MemberDefinition '
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  public static extern IntPtr FindWindowEx(IntPtr parent, IntPtr after, string type, string title);
  [DllImport("user32.dll")]
  public static extern uint GetWindowThreadProcessId(IntPtr window, out uint owner);
  [DllImport("user32.dll")]
  public static extern bool SetWindowPos(IntPtr window, IntPtr after, int x, int y, int w, int h, uint flags);'
$window = [IntPtr]::Zero
while (($window = $user32::FindWindowEx(0, $window, 'Chrome_WidgetWin_1', $env:PAVONA_TITLE)) -ne 0) {
  $owner = 0
  $user32::GetWindowThreadProcessId($window, [ref]$owner) | Out-Null
  # Keeps size and position, and does not take the focus.
  if ($owner -eq $env:PAVONA_ENGINE) {
    $user32::SetWindowPos($window, [IntPtr][int]$env:PAVONA_ABOVE, 0, 0, 0, 0, 0x13) | Out-Null
  }
}`;
