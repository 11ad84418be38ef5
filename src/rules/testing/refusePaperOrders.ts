import type { Sandbox } from '../../../sandbox';
import { Refusal } from '../../../sandbox/refusal';

/** Lets the service refuse paper orders late: until then, they look executed to the trader. Returns what ends that. */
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
