export { SpotWindowApp } from './SpotWindowApp';
