import { readEngineStatus } from './active-rule';
import { chatFailure, fenceFor, type SecureChatTarget } from './target';

/** A message that has come and waits for its chat to take it. */
export type StagedSecureMessage = { readonly id: string; readonly sender: string };

/**
 * Drops what of a secure chat still waits to be taken in. `beforeRemoval` notes the messages as deleted: when it fails, they
 * stay. The relay isn't reached from here yet, so there are none.
 */
export async function clearStagedSecureChat(
  owner: string,
  target: SecureChatTarget,
  _beforeRemoval: (staged: readonly StagedSecureMessage[]) => Promise<void>,
): Promise<void> {
  if (fenceFor(await readEngineStatus(owner), owner, target)) throw chatFailure();
}
