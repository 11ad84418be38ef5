export { XIcon } from './captions/XIcon';
export { NoDataFoundIllustration } from './NoDataFoundIllustration';
export { NoSupport } from './NoSupport';

/** The captions are many, and come when the first one is wanted. */
export const loadCaptions = () => import('./captions/tweetCaptionTemplates');
