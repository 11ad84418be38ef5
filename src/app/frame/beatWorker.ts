const BEAT_MS = 50;

setInterval(() => postMessage(null), BEAT_MS);
