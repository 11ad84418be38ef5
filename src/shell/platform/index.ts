export type {
  AppWindow,
  LoginView,
  PageName,
  PagePort,
  Platform,
} from './platform';
