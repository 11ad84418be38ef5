export { startDesktop } from './desktop';
export { deliverLink } from './links';
export { startPageServer } from './pageServer';
export { RESTART } from './restart';
