import type { Sandbox } from '../../../sandbox';
import { Refusal } from '../../../sandbox/refusal';

/**
 * Whoever trades on paper sees an order as executed until the account service has refused it: so it answers late. Answers
 * what ends it.
 */
export const refusePaperOrders = (
  { accountService: { store }, faults }: Sandbox,
  { isRefused = () => true, delay }: { isRefused?: () => boolean; delay: () => number },
): (() => void) => {
  const { save } = store;
  store.save = (change) => {
    if (change.paperOrder && isRefused()) throw new Refusal('Order refused');
    return save.call(store, change);
  };
  const late = { kind: 'late' as const, on: 'POST /pavona/orders' };
  const answerInTime = faults.set('pavona', Object.defineProperty(late, 'delay', { get: delay }));
  return () => {
    store.save = save;
    answerInTime();
  };
};
