export { PriceRulesContext, PriceRulesProvider } from './PriceRulesProvider';
