export { positionWindowPage } from './positionWindowPage';
