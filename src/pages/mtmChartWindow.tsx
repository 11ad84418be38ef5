import { renderMtmChartWindow } from '../dashboard/mtmwindow/page';

renderMtmChartWindow();
