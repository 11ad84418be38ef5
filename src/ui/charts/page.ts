/** A door of its own, because the chart library comes with it: import it only from what is loaded at first use. */
export { ChartButton } from './ChartButton';
export { createChartIn } from './createChartIn';
export { drawMtm, type MtmDrawing } from './drawMtm';
export { bucketOf, MtmSeries, mergeMtmPoints } from './mtmSeries';
export { copyPicture, downloadPicture, markPicture } from './pictures';
