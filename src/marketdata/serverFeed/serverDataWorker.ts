import { createServerWorker } from './worker';

const receive = createServerWorker((message) => postMessage(message));
addEventListener('message', ({ data }) => receive(data));
