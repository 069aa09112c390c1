/** A standard WebSocket, connecting. */
export function openWebSocket(url: string, protocols: readonly string[] = []): WebSocket {
  return new WebSocket(url, [...protocols]);
}
