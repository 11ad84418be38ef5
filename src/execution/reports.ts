// What the order streams tell the core about orders, fills and refusals. Only `orderupdates` may import this.

export { type AnnouncedOrder, announceSocketOrder, retrySocketOrder } from './flows/retrySocketOrder';
export { isAnyOwedAt, noteReason, quantityUnsent } from './placement/owed/owedExits';
export { arePaperOrdersAnswered } from './placement/send/paperOrder';
export { mayHaveArrived } from './placement/send/retryOrderCall';
export {
  countOutsideTrade,
  noteRefusal,
  noteUnlisted,
  registerBookReader,
  registerOrderBook,
  type UnshownTrade,
} from './placement/underway/accountOrders';
export { registerOrdersLeft } from './placement/underway/exitsLeft';
export { isBeforeExitOfAll, settleOrders } from './placement/underway/ordersOnTheirWay';
export { isOrphan, wasOnlyToClose, watchOrphans } from './placement/watch/orphans';
