export { PrebuiltStrategies } from './builder/PrebuiltStrategies';
export { CustomOrders } from './CustomOrders';
export { mountPayoffWindow } from './payoff/mountPayoffWindow';
export { PayOffGraph } from './payoff/PayOffGraph';
