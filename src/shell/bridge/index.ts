export { type FromPage, RECEIVE, SEND, type ToPage } from './messages';
