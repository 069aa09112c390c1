import { WebSocket } from 'ws';
import type { Internet } from './internet';

/** React Native's module for web sockets. */
export function webSocketModule(internet: Internet, emit: (event: string, value: object) => void) {
  const sockets = new Map<number, WebSocket>();
  const fail = (id: number, message: string) => emit('websocketFailed', { id, message });
  return {
    connect(
      address: string,
      protocols: string[] | null,
      { headers = {} }: { headers?: Record<string, string> },
      id: number,
    ) {
      let socket: WebSocket;
      try {
        const { protocol, host } = new URL(address);
        const origin = `${protocol.replace('ws', 'http')}//${host}`;
        socket = new WebSocket(internet.resolve(address), protocols ?? [], { headers: { host, origin, ...headers } });
      } catch (error) {
        fail(id, (error as Error).message);
        return;
      }
      sockets.set(id, socket);
      socket.on('open', () => emit('websocketOpen', { id, protocol: socket.protocol }));
      socket.on('message', (data: Buffer, isBinary) =>
        emit('websocketMessage', {
          id,
          type: isBinary ? 'binary' : 'text',
          data: isBinary ? data.toString('base64') : data.toString(),
        }),
      );
      socket.on('error', error => {
        sockets.delete(id);
        fail(id, error.message);
      });
      socket.on('close', (code, reason) => {
        if (sockets.delete(id)) emit('websocketClosed', { id, code, reason: reason.toString() });
      });
    },
    send: (message: string, id: number) => sockets.get(id)?.send(message),
    sendBinary: (message: string, id: number) => sockets.get(id)?.send(Buffer.from(message, 'base64')),
    ping: (id: number) => sockets.get(id)?.ping(),
    close: (code: number, reason: string, id: number) => sockets.get(id)?.close(code, reason),
    addListener() {},
    removeListeners() {},
  };
}
