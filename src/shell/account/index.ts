export { accountService } from './accountService';
export { failureSaying } from './failureSaying';
export type {
  AccountChange,
  AccountListReply,
  AccountLogin,
  Credentials,
  SignUpRequest,
} from './records';
