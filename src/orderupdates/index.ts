export type { BrokerRow } from './brokerRows';
export type { InteractiveDisconnect } from './channels';
export {
  allPositionsKey,
  chaseCountKey,
  limitOrderKey,
  positionsKey,
  slTargetKey,
  spotWiseSlTargetKey,
} from './keys';
export type { SpotWiseSlTargetEntry } from './records';
export {
  type BrokerValue,
  type CachedPositions,
  Direction,
  type Holding,
  type InteractivePortMessage,
  type MovedStrike,
  type NormalizedOrder,
  type OwnPendingOrder,
  type SlTargetQtyCode,
  type SlTargetRecord,
  type XtsInteractiveSocketRequest,
} from './records';
export { storedMovedStrike, storedSlTarget, storedSpotWiseSlTarget } from './storedKeys';
