export { rendererEntry } from './rendererEntry';
