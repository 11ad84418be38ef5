// A door of its own, so that drag and drop is loaded with the list alone.
export { Broker } from './Broker';
