// What rules and screens may ask about orders that are on their way or rest at a broker, and about exits that are still owed.

export { quantityOwed } from './placement/owed/owedExits';
export { isPaperBookShown } from './placement/send/paperOrder';
export type { EndedBy } from './placement/side/trackedOrder';
export { nameUnderWay } from './placement/tell/nameUnderWay';
export {
  closingSide,
  forgetRefusal,
  type ListedOrder,
  orderBookOf,
  readAccountBooks,
  readOpenOrders,
  refusalOf,
  sideOrdersOf,
} from './placement/underway/accountOrders';
export { onlyCloses, openedLater } from './placement/underway/exitedOption';
export { keepLedger, noteChange, openLedger } from './placement/underway/ledger';
export { listenForExits } from './placement/underway/orderNews';
export {
  callOffEntriesOf,
  hasOrderedSince,
  isAllLeaving,
  isLeaving,
  isOpeningAny,
  optionsOnTheirWay,
  quantityOnItsWay,
  quantityOrderedSince,
  quantityResting,
  refuseIfLeaving,
} from './placement/underway/ordersOnTheirWay';
export { countTriggeredStops } from './placement/underway/triggeredStops';
export { stopNaming } from './placement/watch/watchExit';
