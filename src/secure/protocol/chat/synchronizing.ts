import { readEngineStatus } from './active-rule';
import { chatFailure } from './target';

/** Exchanges with the relay what waits there and here. Without a secure chat there is nothing to exchange. */
export async function synchronizeSecureChats(owner: string): Promise<void> {
  const status = await readEngineStatus(owner);
  if (status?.ready && !status.legacyBlocked && status.fences.length > 0) throw chatFailure();
}

/** Ends what the profile's secure chats hold open. Ordinary chats hold nothing. */
export function closeSecureChats(_owner: string): void {}
