export { CustomOrders, PayOffGraph, PrebuiltStrategies } from './unbuilt';
