import { WebSocket as NodeWebSocket } from 'ws';

/** A real connection out of Node, so that tests meet the local server as a device does. */
export function openWebSocket(url: string, protocols: readonly string[] = []): WebSocket {
  return new NodeWebSocket(url, [...protocols]) as unknown as WebSocket;
}
