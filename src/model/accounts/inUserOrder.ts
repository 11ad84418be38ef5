import type { BrokerAccount } from '../records';
import type { UserSettings } from '../user/records';

/** The accounts in the user's own order. Accounts that he has not sorted come last. */
export const inUserOrder = (
  accounts: readonly BrokerAccount[],
  settings: UserSettings | null | undefined,
): BrokerAccount[] => {
  try {
    const order: number[] = JSON.parse(settings?.broker_sorting || '[]').map(Number);
    // In paper mode the primary account has the paper account's id, and keeps its own as `masterId`.
    const place = ({ id, masterId = id }: BrokerAccount) =>
      order.includes(masterId) ? order.indexOf(masterId) : order.length;
    return accounts.toSorted((one, other) => place(one) - place(other));
  } catch (failure) {
    console.error('Invalid broker_sorting JSON:', failure);
    return [...accounts];
  }
};
