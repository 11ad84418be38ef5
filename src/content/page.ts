export { XIcon } from './captions/XIcon';
export { NoDataFoundIllustration } from './NoDataFoundIllustration';
export { NoSupport } from './NoSupport';

/** There are many captions, so they are loaded when the first one is wanted. */
export const loadCaptions = () => import('./captions/tweetCaptionTemplates');
