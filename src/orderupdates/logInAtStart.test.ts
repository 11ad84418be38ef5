// @vitest-environment jsdom
import { QueryClient } from '@tanstack/react-query';
import { expect, it, onTestFinished } from 'vitest';
import { demoUsers, type Fault } from '../../sandbox';
import { openSandbox } from '../../sandbox/testing/openSandbox';
import { forgetSessions } from '../execution/page';
import { type BrokerAccount, storedAccessToken } from '../model';
import { setLocalStorageData } from '../model/page';
import { askAccountService } from '../shell/account/page';
import { logInAtStart } from './logInAtStart';

const sessionOf = ({ token }: BrokerAccount) => token?.interactive_token;

interface Start {
  /** The account's tag or broker. Each test has another one, because logins under way outlive their test. */
  account: string;
  service: string;
  fault: Fault;
  /** The account has no session that still works, as in the morning. */
  isFirst?: boolean;
  /** Seconds after which the page has to begin at the latest. */
  within: number;
  begins: 'with the session of before' | 'with the new session';
}

it.each<Start>([
  {
    ...{ account: 'Primary', service: 'xts', fault: { kind: 'slow', on: 'user/session', delay: 7000 } },
    ...{ within: 5, begins: 'with the session of before' },
  },
  // This broker has ended the old session at once. With that session, the family alone would trade.
  {
    ...{ account: 'Half', service: 'xts', fault: { kind: 'late', on: 'user/session', delay: 5000 } },
    ...{ within: 8, begins: 'with the new session' },
  },
  {
    ...{ account: 'Double', service: 'pavona', fault: { kind: 'slow', on: 'upsert-multiple', delay: 7000 } },
    ...{ within: 5, begins: 'with the new session' },
  },
  // The gateway of a busy server has answered in the server's place.
  ...['Kotak', 'Greek'].flatMap((account): Start[] => {
    const fault = { kind: 'refuse', on: /Validate|sessiontoken/, status: 503, times: 1 } as const;
    const start = { account, service: account.toLowerCase(), fault, within: 3 };
    return [
      { ...start, isFirst: true, begins: 'with the new session' },
      // A later login would end it while the page trades.
      { ...start, begins: 'with the session of before' },
    ];
  }),
  {
    ...{
      account: 'multitrade',
      service: 'pavona',
      fault: { kind: 'refuse', on: 'upsert-multiple', status: 500 },
    },
    ...{ within: 5, begins: 'with the new session' },
  },
])(
  'begins $begins while $service is at fault ($fault.kind)',
  async ({ account, service, fault, isFirst, within, begins }) => {
    const sandbox = await openSandbox();
    onTestFinished(() => sandbox.stop());
    onTestFinished(forgetSessions);
    const { email, password } = demoUsers[1]!;
    const { access_token, brokercredentials = [] } = await askAccountService('userLogin', {
      email,
      password,
    });
    setLocalStorageData(storedAccessToken, access_token);
    const former = brokercredentials.filter(({ tag, brokerName }) => [tag, brokerName].includes(account));
    // Each login ends the session before.
    if (isFirst) sandbox.exchange.login(sandbox.exchange.account(former[0]!.client_code!));
    sandbox.faults.set(service, fault);

    const start = performance.now();
    const accounts = await logInAtStart(former, new QueryClient());
    expect(performance.now() - start).toBeLessThan(within * 1000);
    const present = accounts.find(({ id }) => id === former[0]!.id)!;
    const isKept = sessionOf(present) === sessionOf(former[0]!);
    expect(isKept).toBe(begins === 'with the session of before');
    const client = sandbox.exchange.account(present.client_code!);
    expect(sessionOf(present)).toContain(sandbox.exchange.tradingSession(client)?.token);
  },
);
