import { oneTimeCode } from '../exchange/oneTimeCode';
import type { Ground } from '../ground';
import { type Fault, faultKinds } from '../http/faults';
import {
  checkFields,
  failure,
  isFilled,
  isNumber,
  isText,
  json,
  type Service,
  serviceOf,
} from '../http/service';

const isTime = (value: unknown): boolean => !Number.isNaN(new Date(value as number | string).getTime());

const faultFields = {
  service: isFilled,
  kind: faultKinds,
  'on?': isText,
  'chance?': isNumber,
  'times?': isNumber,
  'message?': isText,
  'status?': isNumber,
  'delay?': isNumber,
};

/** The sandbox's own switches, for a test in another process and for a developer at a terminal. */
export const controls = (sandbox: Ground & { mails: unknown[]; logs: unknown[] }): Service => {
  const { clock, market, exchange, faults, server } = sandbox;
  return serviceOf(
    'sandbox',
    {
      'GET /clock': () => json(clock.reading()),
      'POST /clock': (request) => {
        const body = request.json();
        checkFields(body, { 'time?': isTime, 'rate?': isNumber, 'referenceAhead?': isNumber });
        const { time, rate, referenceAhead } = body;
        if (time !== undefined) clock.jump(time as number | string);
        if (rate !== undefined) clock.run(Number(rate));
        if (referenceAhead !== undefined) clock.referenceAhead = Number(referenceAhead);
        return json(clock.reading());
      },
      /** One move: at random or, with {"NIFTY": 24600}, to where it says; {"volatility": {"NIFTY": 0.2}}. */
      'POST /market': (request) => {
        const values = request.text ? request.json() : undefined;
        const names = [...market.spots.keys()].map((name) => [`${name}?`, isNumber]);
        const { volatility = {}, ...spots } = values ?? {};
        for (const each of [spots, Object(volatility)]) checkFields(each, Object.fromEntries(names));
        market.setVolatility(volatility as Record<string, number>);
        market.step(values && (spots as Record<string, number>));
        return json(Object.fromEntries([...market.spots.values()].map(({ name, value }) => [name, value])));
      },
      /** Every client: how the program logs in as it, what it ordered and what it holds. */
      'GET /clients': () =>
        json(
          [...exchange.accounts.values()].map((account) => ({
            broker: account.broker,
            ...account.credentials,
            oneTimeCode: oneTimeCode(account),
            orders: account.orders.map(({ contract, ...order }) => ({ ...order, symbol: contract.symbol })),
            holdings: account.holdings(),
          })),
        ),
      /** {"service": "xts", "kind": "dropReply", "on": "POST /xts/interactive/orders", "times": 1} */
      'POST /faults': (request) => {
        const { service, ...fault } = request.json();
        checkFields({ service, ...fault }, faultFields);
        faults.set(String(service), fault as unknown as Fault);
        return json({});
      },
      'DELETE /faults': () => {
        faults.clear();
        return json({});
      },
      'POST /restart': (request) => {
        const { absence } = request.json();
        setImmediate(() => void server.restart(Number(absence)));
        return json({});
      },
      'GET /mails': () => json(sandbox.mails),
      'GET /logs': () => json(sandbox.logs),
    },
    (message, status = 400) => failure(status, message),
  );
};
