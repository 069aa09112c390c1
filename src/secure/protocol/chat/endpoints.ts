import { secureContextKey } from '../trust/chat-context';
import type { SecureChatEndpoint } from './received-message';
import { type SecureChatTarget, secureChatContext } from './target';

const endpoints = new Map<string, Set<SecureChatEndpoint>>();

/** From now on the chat's secure messages go to `endpoint`. Gives the function that ends it. */
export function registerSecureChatEndpoint(
  owner: string,
  target: SecureChatTarget,
  endpoint: SecureChatEndpoint,
): () => void {
  const chat = keyOf(owner, target);
  const registered = endpoints.get(chat) ?? new Set();
  endpoints.set(chat, registered.add(endpoint));
  return () => {
    registered.delete(endpoint);
    if (!registered.size && endpoints.get(chat) === registered) endpoints.delete(chat);
  };
}

/** Who takes the chat's messages: of several the one that came last. */
export function secureChatEndpoint(owner: string, target: SecureChatTarget): SecureChatEndpoint | undefined {
  return [...(endpoints.get(keyOf(owner, target)) ?? [])].at(-1);
}

function keyOf(owner: string, target: SecureChatTarget): string {
  return `${owner}:${secureContextKey(secureChatContext(owner, target))}`;
}
