export {
  connectServerFeedSocket,
  disconnectServerFeedSocket,
  sendServerFeedMessage,
} from './serverFeedSocket';
export {
  connectXtsMarketSocket,
  disconnectXtsMarketSocket,
  reconnectXtsMarketSocket,
} from './xtsMarketSocket';
