export type { InteractiveDisconnect } from './channels';
export {
  allPositionsKey,
  chaseCountKey,
  limitOrderKey,
  positionsKey,
  slTargetKey,
  spotWiseSlTargetKey,
} from './keys';
export {
  type BrokerValue,
  type CachedPositions,
  Direction,
  type InteractivePortMessage,
  type MovedStrike,
  type NormalizedOrder,
  type SlTargetQtyCode,
  type SlTargetRecord,
  type XtsInteractiveSocketRequest,
} from './records';
export { storedMovedStrike, storedSlTarget, storedSpotWiseSlTarget } from './storedKeys';
