// Passes all that the main process puts into the inbox on to the message port that the page has sent here.
self.inbox ??= [];
self.onmessage = ({ data: port }) => {
  const push = (...values) => {
    for (const value of values) port.postMessage(value);
  };
  push(...self.inbox);
  self.inbox = { push };
};
