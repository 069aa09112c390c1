import type { SecureChatEndpoint } from './received-message';

const endpoints = new Map<string, Set<SecureChatEndpoint>>();

/** Names a chat of an owner by the context that the engine knows it by. */
export function endpointKey(owner: string, contextKey: string): string {
  return `${owner}:${contextKey}`;
}

/** Gives the function that takes it out again. */
export function addEndpoint(chat: string, endpoint: SecureChatEndpoint): () => void {
  const registered = endpoints.get(chat) ?? new Set();
  endpoints.set(chat, registered.add(endpoint));
  return () => {
    registered.delete(endpoint);
    if (!registered.size && endpoints.get(chat) === registered) endpoints.delete(chat);
  };
}

/** The endpoint of a chat; of several the newest. */
export function latestEndpoint(chat: string): SecureChatEndpoint | undefined {
  return [...(endpoints.get(chat) ?? [])].at(-1);
}

export function hasEndpoint(chat: string, endpoint: SecureChatEndpoint): boolean {
  return endpoints.get(chat)?.has(endpoint) ?? false;
}
