export { refreshPositionValues } from './positionValue/computePositionValue';
