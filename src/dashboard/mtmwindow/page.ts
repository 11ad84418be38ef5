export { renderMtmChartWindow } from './renderMtmChartWindow';
