export { Dashboard } from './Dashboard';
export { InstrumentSelectionPanel } from './InstrumentSelectionPanel';
