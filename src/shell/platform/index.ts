export type {
  AppWindow,
  LoginView,
  MessageBox,
  PageName,
  PagePort,
  Platform,
} from './platform';
