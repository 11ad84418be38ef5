export { accountService } from './accountService';
export type { AccountRequests } from './channels';
export { failureSaying } from './failureSaying';
export type {
  AccountChange,
  AccountListReply,
  AccountLogin,
  AccountTotp,
  Credentials,
  EmailCode,
  PasswordChange,
  SignUpRequest,
  UpstoxCodeExchange,
  UpstoxTokenRequest,
  ZerodhaTokenRequest,
} from './records';
