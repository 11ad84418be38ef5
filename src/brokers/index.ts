export type { KambalaPendingLogin, PendingLogin, UpstoxLoginState, ZerodhaUserParams } from './records';
export { storedKambalaLogin, storedPendingLogin } from './storedKeys';
