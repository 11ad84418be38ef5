import { fromBase64, greekSession, toBase64 } from '../../gateway';
import { type BrokerAccount, isOn } from '../../model';

/** The account's market address as that of a socket, on the port that the session names for it. */
export const greekAddress = (account: BrokerAccount, port: 'Apollo_Port' | 'Iris_Port'): string => {
  const address = new URL(account.MarketUrl ?? '');
  address.protocol = address.protocol === 'https:' ? 'wss:' : 'ws:';
  address.port = String(greekSession(account)[port] || address.port);
  return address.href;
};

/** A request for either socket; a dealer's is sent in base64. The fields of `beside` stand next to the data. */
export const greekRequest = (account: BrokerAccount, type: string, data: object, beside = {}): string => {
  const text = JSON.stringify({
    request: { data, response_format: 'json', ...beside, request_type: 'subscribe', streaming_type: type },
  });
  return isOn(account.isDealer) ? toBase64(text) : text;
};

export const greekLogin = (account: BrokerAccount): string => {
  const { gscid, gcid, sessionId } = greekSession(account);
  return greekRequest(account, 'login', { gscid, gcid, sessionId, device_type: '0' });
};

/** The JSON text of a frame. A dealer gets some frames in plain text, and the server doubles commas. */
export const greekText = (account: BrokerAccount, frame: string): string =>
  ((isOn(account.isDealer) && fromBase64(frame)) || frame).replace(/,{2,}/g, ',');
