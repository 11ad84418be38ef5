import { createInteractiveWorker } from './relay';

const receive = createInteractiveWorker((message) => postMessage(message));
addEventListener('message', receive);
