import { createSocketHolder } from './socketHolder';

const receive = createSocketHolder((events) => postMessage(events));
addEventListener('message', ({ data }) => receive(data));
