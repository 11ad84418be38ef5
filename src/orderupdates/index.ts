export type { BrokerRow } from './brokerRows';
export {
  allPositionsKey,
  limitOrderKey,
  slTargetKey,
  spotWiseSlTargetKey,
} from './keys';
export type { SpotWiseSlTargetEntry } from './records';
export {
  type BrokerValue,
  Direction,
  type Holding,
  type InteractivePortMessage,
  type MovedStrike,
  type OwnPendingOrder,
  type SlTargetQtyCode,
  type SlTargetRecord,
  type XtsInteractiveSocketRequest,
} from './records';
export { storedMovedStrike, storedSlTarget, storedSpotWiseSlTarget } from './storedKeys';
