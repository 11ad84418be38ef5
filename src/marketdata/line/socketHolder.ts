import { openSocket, type Socket, type SocketEvent } from './socket';

export type HolderRequest =
  | { type: 'open'; id: number; address: string }
  | { type: 'send'; id: number; data: Parameters<Socket['send']>[0] }
  | { type: 'close'; id: number }
  | { type: 'taken' };

export type HeldEvents = [id: number, event: SocketEvent][];

/**
 * The worker's program: holds sockets for the page and hands on their events in order. An event leaves at once if the
 * page has taken all earlier ones. Otherwise events are gathered, and leave together.
 */
export const createSocketHolder = (post: (events: HeldEvents) => void) => {
  const sockets = new Map<number, Socket>();
  const gathered: HeldEvents = [];
  let isUnderWay = false;

  const handOn = () => {
    isUnderWay = gathered.length > 0;
    if (isUnderWay) post(gathered.splice(0));
  };
  const tell = (id: number, event: SocketEvent) => {
    if (event.type === 'close') sockets.delete(id);
    gathered.push([id, event]);
    if (!isUnderWay) handOn();
  };
  const open = (id: number, address: string) => {
    try {
      const socket = openSocket(address, (event) => tell(id, event));
      sockets.set(id, socket);
    } catch {
      tell(id, { type: 'error' });
      tell(id, { type: 'close' });
    }
  };

  return (request: HolderRequest): void => {
    if (request.type === 'taken') handOn();
    else if (request.type === 'open') open(request.id, request.address);
    else if (request.type === 'send') sockets.get(request.id)?.send(request.data);
    else {
      sockets.get(request.id)?.close();
      sockets.delete(request.id);
    }
  };
};
