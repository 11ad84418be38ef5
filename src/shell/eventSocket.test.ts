import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { openEventSocket } from './eventSocket';

test('a connection that was cut within a message does not spoil the next one', async () => {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  await once(server, 'listening');
  let connections = 0;
  server.on('connection', (client) => {
    client.send('0{"sid":"1","upgrades":[],"pingInterval":25000,"pingTimeout":5000}');
    client.send('40');
    client.send('451-["prices",{"_placeholder":true,"num":0}]');
    if (++connections === 1) client.close();
    else client.send(Buffer.from([4, 7]));
  });

  const { port } = server.address() as AddressInfo;
  const socket = openEventSocket(`http://127.0.0.1:${port}`, { path: '/', query: {}, reconnectionDelay: 10 });
  onTestFinished(() => {
    socket.disconnect();
    server.close();
  });
  const heard = vi.fn();
  socket.on('prices', heard);
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(Buffer.from([7])));
});
