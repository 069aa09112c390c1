import { isIdentifier, isRecord, type UnknownRecord } from '@/basics/record-checks';

/** Whether the engine's status of `owner` is a placeholder that began blocked and in which nothing has happened since. */
export function isUnusedChatRecovery(owner: string, status: unknown): status is UnknownRecord {
  if (!isIdentifier(owner, 64) || !isRecord(status)) return false;
  const { instance, fences, authorities, upgradedPeers, cursors = [] } = status;
  return (
    status.owner === owner &&
    status.unusedRecovery === true &&
    status.legacyBlocked === true &&
    status.revision === 0 &&
    status.ready === false &&
    (status.device ?? null) === null &&
    (instance === '' || isIdentifier(instance, 32)) &&
    [fences, authorities, upgradedPeers, cursors].every(list => Array.isArray(list) && list.length === 0)
  );
}

/** Who can release a profile that is blocked by such a placeholder. */
export type ChatRecovery = {
  /** Whether the server lets the profile write to ordinary chats; only through `origin`, when one is given. */
  allow(owner: string, status: UnknownRecord, origin?: string): Promise<boolean>;
  /** The server that would be asked. */
  readOrigin(): Promise<string | undefined>;
};

let recovery: ChatRecovery | undefined;

/** The app hands this in at its start. Until then a blocked profile stays blocked. */
export function provideChatRecovery(provided: ChatRecovery | undefined): void {
  recovery = provided;
}

export const providedChatRecovery: ChatRecovery = {
  allow: async (...question) => (await recovery?.allow(...question)) ?? false,
  readOrigin: async () => recovery?.readOrigin(),
};
