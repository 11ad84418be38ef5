import { createXtsWorker } from './worker';

const receive = createXtsWorker((message) => postMessage(message));
addEventListener('message', ({ data }) => receive(data));
