import type { Conversation } from '@/chat/personal/conversation/conversation';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import type { LetterMedia } from '@/chat/personal/sending/outgoing-letters';
import { digestFile } from '@/core/crypto/codecs';
import type { MailboxDraftRepository } from '@/model/letters/drafts/draft-repository';
import type { MailboxDraft } from '@/model/letters/drafts/mailbox-draft';
import { buildSocialBundle } from '@/model/letters/social-bundle';

/** What is needed to send a draft: the chat that it travels with, and its media as one file. */
export async function packDraft(
  hub: Messenger,
  drafts: MailboxDraftRepository,
  { peer, assets }: MailboxDraft,
): Promise<{ conversation: Conversation; media: LetterMedia }> {
  const dialog = hub.dialogs.get(peer);
  // Without a connection the letter waits on this device.
  const isReady = dialog && (dialog.initialized || hub.server !== 'online');
  const { conversation } = isReady ? dialog : await hub.readyDialog(peer);
  const items = await Promise.all(assets.map(async asset => ({ ...asset, data: await drafts.read(asset) })));
  return { conversation, media: items.length ? await buildSocialBundle(items, digestFile) : {} };
}
