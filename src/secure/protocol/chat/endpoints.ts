import { secureContextKey, secureConversationId } from '../trust/chat-context';
import { addEndpoint, endpointKey, latestEndpoint } from './endpoint-registry';
import type { SecureChatEndpoint } from './received-message';
import { replayStaged } from './staged-replay';
import { type SecureChatTarget, secureChatContext } from './target';

/**
 * From now on the chat's secure messages go to `endpoint`, beginning with those that have waited for it. Gives the function that
 * ends it.
 */
export function registerSecureChatEndpoint(
  owner: string,
  target: SecureChatTarget,
  endpoint: SecureChatEndpoint,
): () => void {
  const context = secureChatContext(owner, target);
  const stop = addEndpoint(endpointKey(owner, secureContextKey(context)), endpoint);
  replayStaged(owner, secureConversationId(context), endpoint).catch(() => {});
  return stop;
}

/** Who takes the chat's messages. */
export function secureChatEndpoint(owner: string, target: SecureChatTarget): SecureChatEndpoint | undefined {
  return latestEndpoint(endpointKey(owner, secureContextKey(secureChatContext(owner, target))));
}
