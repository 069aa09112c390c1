import { clearNativeGroupNotifications } from '@/android/push/message-notices';
import { endGroupHistory } from '@/core/storage/history/group-history';
import { removeChallengeDraft } from '@/model/activities/challenge/drafts';
import { removeComposerDraft } from '@/model/messages/unsent/drafts';
import { removeComposerText, sealedPendingTexts } from '@/model/messages/unsent/pending-text';
import type { GroupHub } from '../hub/group-hub';
import { empty, type GroupHistoryRecord } from './history-record';
import { membershipKeys } from './membership-keys';

/**
 * Leaves nothing on the device of a membership that is over. May be repeated after an interruption. A text that was being
 * written stays for somebody who is in the group again.
 */
export async function eraseMembership(hub: GroupHub, groupId: string, epoch: string): Promise<void> {
  const { storage, identity, publicKey } = hub;
  const keys = membershipKeys(publicKey, groupId, epoch);
  // What was announced outside of the app shows texts as well.
  clearNativeGroupNotifications(groupId);
  const isOut = () => !hub.conversations.has(groupId);
  // With the draft all texts go that were not stored yet.
  if (isOut()) await removeComposerDraft(publicKey, `group:${groupId}`, isOut);
  else {
    const change = (update: (texts: string | null) => string | null) =>
      storage.change(keys.unsavedTexts, sealedPendingTexts(identity, update));
    await removeComposerText(change, [epoch]);
  }
  // Whoever still has a change of it in hand must find that it is over.
  const last: GroupHistoryRecord = { ...empty(), retired: true };
  await storage.inTurn(keys.history, () => {
    // With the profile all that is stored may have gone: nothing is to be put back.
    hub.assertOpen();
    return endGroupHistory(keys.history, storage, identity, last);
  });
  await storage.change(keys.begunFiles, () => null);
  await storage.change(keys.wallpaper, () => null);
  await removeChallengeDraft({ publicKey, contextKey: `${groupId}:${epoch}` });
  await storage.invalidatePreparedGroup(groupId, identity);
  await storage.blobRemovePrefix(keys.blobs);
}
