import { createAngelOneWorker } from './angelOneWorker';

const receive = createAngelOneWorker((message) => postMessage(message));
addEventListener('message', ({ data }) => receive(data));
