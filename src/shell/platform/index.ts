export type {
  AppWindow,
  LoginView,
  LoginViewOptions,
  MessageBox,
  PageName,
  PagePort,
  Platform,
  Size,
  WindowOptions,
} from './platform';
