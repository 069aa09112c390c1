import { EventConnection, type ServerEvent, type WakeSource } from './event-connection';

export type { ServerEvent } from './event-connection';

const connections = new Map<string, EventConnection>();

/**
 * Tells that something changed on the server, never what. All listeners of one server and device token share one connection,
 * with the wake source of the first. Gives back the function that ends it.
 */
export function watchServerEvents(
  base: string,
  token: string,
  listener: (event: ServerEvent) => void,
  lifecycle: WakeSource = () => () => {},
): () => void {
  const key = `${base}\n${token}`;
  const held = connections.get(key);
  const connection = held ?? new EventConnection(base, token, lifecycle);
  connections.set(key, connection);
  // One function may listen twice: each subscription is its own.
  const own = (event: ServerEvent) => listener(event);
  connection.listeners.add(own);
  if (connection.ready) listener({ type: 'ready' });
  return () => {
    if (!connection.listeners.delete(own) || connection.listeners.size > 0) return;
    connection.close();
    connections.delete(key);
  };
}
