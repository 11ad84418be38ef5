import { brokerAccount, openTokens } from './brokers/accounts';
import type { World } from './brokers/broker';
import type { AccountService } from './services/accountService';
import type { UserStore } from './services/userStore';

/** A user whom the sandbox knows from its first start. */
export interface DemoUser {
  email: string;
  password: string;
  /** What can be seen with this user. */
  purpose: string;
}

const paperTrader = {
  email: 'paper@pavona.test',
  password: 'Paper@123',
  purpose: 'trades on paper, without a broker',
};
const familyTrader = {
  email: 'family@pavona.test',
  password: 'Family@123',
  purpose:
    'an XTS primary with two more XTS accounts and one at every other broker; all but AngelOne copy it',
};

export const demoUsers: DemoUser[] = [paperTrader, familyTrader];

/** The accounts of the second user, in order; the first is the primary. */
const familyAccounts = [
  { broker: 'xts', tag: 'Primary', copyTradeStatus: 1, multiplier: 1 },
  { broker: 'xts', tag: 'Half', copyTradeStatus: 1, multiplier: 0.5 },
  { broker: 'xts', tag: 'Double', copyTradeStatus: 1, multiplier: 2 },
  { broker: 'Zerodha', tag: null, copyTradeStatus: 1, multiplier: 1 },
  { broker: 'Upstox', tag: null, copyTradeStatus: 1, multiplier: 1 },
  { broker: 'Kotak', tag: null, copyTradeStatus: 1, multiplier: 1 },
  // AngelOne's order stream would shut a plain browser out.
  { broker: 'AngleOne', tag: null, copyTradeStatus: 0, multiplier: 1 },
  { broker: 'multitrade', tag: null, copyTradeStatus: 1, multiplier: 1 },
  { broker: 'Greek', tag: null, copyTradeStatus: 1, multiplier: 1 },
  { broker: 'Kambala', tag: null, copyTradeStatus: 1, multiplier: 1 },
] as const;

const profile = (first_name: string) => ({
  first_name,
  last_name: 'Demo',
  phone_number: '9800000000',
  state: 27,
  city: 'Mumbai',
  isEmailVerified: 1,
});

/**
 * Makes the demo users unless the data file has them already, one client at each broker whom nobody has connected yet,
 * and new sessions for every connected account, because the sessions of an earlier run ended with it.
 */
export const openDemo = (world: World, store: UserStore, service: AccountService): void => {
  const clients = familyAccounts.map(({ broker }) => world.exchange.open(broker));
  for (const { broker } of familyAccounts.slice(2)) world.exchange.open(broker);

  if (!store.byEmail(paperTrader.email)) {
    service.register(paperTrader.email, paperTrader.password, profile('Paper'));
  }
  if (!store.byEmail(familyTrader.email)) {
    const user = service.register(familyTrader.email, familyTrader.password, profile('Family'));
    store.save({ id: user.id, settings: { ...user.settings, isPaperMode: 0 } });
    clients.forEach((client, place) => {
      const { broker: _broker, ...changes } = familyAccounts[place]!;
      service.saveAccount(user, { ...brokerAccount(world.url, client, place + 1), ...changes });
    });
  }

  const here = (address = '') => address.replace(/^http:\/\/127\.0\.0\.1:\d+/, world.url);
  for (const user of store.users.values()) {
    for (const account of user.accounts) {
      const client = world.exchange.accounts.get(account.client_code ?? account.interactiveUserId ?? '');
      if (client?.broker !== account.brokerName) continue;
      const addresses = { InteractiveUrl: here(account.InteractiveUrl), MarketUrl: here(account.MarketUrl) };
      service.saveAccount(user, { ...account, ...addresses }, { token_Data: openTokens(world, client) });
    }
  }
};
