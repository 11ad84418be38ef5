export { startDesktop } from './desktop';
export { findBrowser } from './findBrowser';
export { deliverLink } from './links';
export { startPageServer } from './pageServer';
export { RESTART } from './restart';
