export { NoDataFoundIllustration } from './NoDataFoundIllustration';
export { NoSupport } from './NoSupport';
