export type { InteractiveDisconnect } from './channels';
export { allPositionsKey, chaseCountKey, positionsKey, positionsStoryKey } from './keys';
export type {
  CachedPositions,
  InteractivePortMessage,
  MoveToStrike,
  PositionsStoryRow,
  XtsInteractiveSocketRequest,
} from './records';
export { Direction } from './records';
