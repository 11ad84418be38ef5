import type { Sandbox } from '../../../../sandbox';
import { Refusal } from '../../../../sandbox/refusal';
import { diary } from '../common/diary';
import { type openBrokers, symbolOf, withoutExpiry } from './brokers';
import { paperHoldings } from './paperHoldings';

type Books = Pick<ReturnType<typeof openBrokers>, 'holdings' | 'bought' | 'refuse'>;

/** What a user trades on paper, with his primary alone. The account service keeps his orders. */
export const openPaperBook = ({ accountService: { store } }: Sandbox, userId: number): Books => {
  const user = () => store.users.get(userId)!;
  const saveNow = store.save.bind(store);
  return {
    holdings: () => [withoutExpiry(paperHoldings(user()))],
    bought: (_account, option) =>
      user()
        .paperOrders.filter(({ tradingsymbol }) => tradingsymbol === symbolOf(option))
        .reduce((units, order) => units + (order.transaction_type === 'BUY' ? Number(order.quantity) : 0), 0),
    /** The account service refuses the orders of all options, and takes its time for that. */
    refuse: () => {
      store.save = (change) => {
        if (!change.paperOrder) return saveNow(change);
        diary.note(`the account service refuses ${change.paperOrder.tradingsymbol}`);
        throw new Refusal('The order cannot be saved');
      };
      return () => {
        diary.note('the account service takes paper orders again');
        store.save = saveNow;
      };
    },
  };
};
