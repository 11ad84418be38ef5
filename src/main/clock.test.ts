import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, describe, expect, it } from 'vitest';
import { followClock } from '../model/clock';
import { applyDeploymentSettings, type DeploymentSettings } from '../model/deployment';
import { attemptSyncTime, fetchServerTime } from './clock';

const useReferenceClock = (referenceClockUrl: string) =>
  applyDeploymentSettings({ shell: { referenceClockUrl } } as DeploymentSettings);

afterEach(() => followClock());

describe('the reference clock', () => {
  it('is the date of a web page, or this computer when the page does not answer', async () => {
    const date = 'Mon, 10 Aug 2026 02:59:59 GMT';
    const server = createServer((request, reply) => {
      reply.writeHead(request.method === 'HEAD' ? 200 : 500, { date }).end();
    }).listen(0);
    useReferenceClock(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
    expect(await fetchServerTime()).toBe(Date.parse(date));

    await new Promise((closed) => server.close(closed));
    followClock({ time: 123_456, at: 0, rate: 0 });
    expect(await fetchServerTime()).toBe(123_456);
  });
});

it.each([
  {
    exitCodes: [0, 0],
    errors: ['', ''],
    result: { ok: true, message: expect.stringContaining('Time zone set') },
  },
  {
    exitCodes: [0, 5],
    errors: ['', 'Access is denied.'],
    result: {
      ok: false,
      message:
        'Could not auto-fix. Please run as Administrator or sync manually in Windows settings. Access is denied.',
    },
  },
])('sets time zone and clock of Windows: exit codes $exitCodes', async ({ exitCodes, errors, result }) => {
  const commands: string[] = [];
  const run = async (command: string, values: string[]) => {
    const index = commands.push([command, ...values].join(' ')) - 1;
    return { exitCode: exitCodes[index] as number, errorOutput: errors[index] as string };
  };
  expect(await attemptSyncTime(run, true)).toEqual(result);
  expect(commands).toEqual(['tzutil /s India Standard Time', 'w32tm /resync']);
  expect(await attemptSyncTime(run, false)).toEqual({
    ok: false,
    message: 'Auto-fix is only supported on Windows.',
  });
  expect(commands).toHaveLength(2);
});
