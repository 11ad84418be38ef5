import type { Desktop } from '../../e2e/harness';
import { demoUsers, type TradingAccount } from '../../sandbox';

/** Gives the demo family at least that many copying accounts, each with the same positions. The first is the primary. */
export const enlargeFamily = (
  { sandbox }: Desktop,
  accounts: number,
  positions: number,
): TradingAccount[] => {
  const { accountService, exchange, market } = sandbox;
  const user = accountService.store.byEmail(demoUsers[1]!.email)!;
  const clients = user.accounts
    .filter(({ copyTradeStatus }) => copyTradeStatus)
    .map(({ client_code }) => exchange.account(client_code!));
  while (clients.length < accounts) {
    const client = exchange.open('xts');
    const { token, ...account } = sandbox.brokerAccount(client, 0);
    accountService.saveAccount(user, account, { token_Data: token! });
    clients.push(client);
  }
  const near = market.contracts.filter(
    ({ underlying, strike }) => underlying.name === 'NIFTY' && Math.abs(strike - 24_500) <= 500,
  );
  for (const client of clients) {
    client.funds *= 2;
    const { multiplier } = user.accounts.find(({ client_code }) => client_code === client.clientCode)!;
    for (const [place, contract] of near.slice(0, positions).entries()) {
      const side = place % 4 ? 'SELL' : 'BUY';
      client.place({ contract, side, quantity: 130 * multiplier!, limitPrice: 0, triggerPrice: 0, tag: '' });
    }
  }
  return clients;
};
