import type { Messenger } from '@/chat/personal/messenger/messenger';
import { decodeBase64, digestFile } from '@/core/crypto/codecs';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import { partCount } from '@/core/formats/attachment-limits';
import { type OwnProfileCover, readCover, rememberSentCover } from '@/model/contacts/own-profile/cover';

// untranslated: stands for a removed cover in the chats of all contacts
const REMOVED = 'Обложка профиля';

/**
 * Hands the own cover to every chat that doesn't have this revision yet. `isDue` is asked after each wait; a newer cover
 * ends the pass, too. Whoever can't be reached gets it in a later one. `isRunning`: nobody else delivers it by now.
 */
export async function deliverCover(hub: Messenger, isDue: () => boolean, isRunning: () => boolean): Promise<void> {
  const { identity, cover } = await readCover();
  if (!cover || identity.publicKey !== hub.publicKey) return;
  const isWaiting = (peer: string) => {
    const dialog = hub.dialogs.get(peer);
    return (
      dialog?.initialized && !dialog.contact.service && !hub.blocked.has(peer) && cover.sent[peer] !== cover.revision
    );
  };
  const peers = [...hub.dialogs.keys()].filter(isWaiting);
  if (peers.length === 0 || !isDue()) return;
  const file = cover.image === null ? undefined : await coverFile(cover.image);
  for (const peer of peers) {
    const isCurrent = (await readCover()).cover?.revision === cover.revision;
    if (!isCurrent || !isDue()) return;
    const conversation = isWaiting(peer) && hub.dialogs.get(peer)?.conversation;
    if (!conversation) continue;
    let isStored = false;
    const stored = () => {
      isStored = true;
    };
    const options = { profileCover: markerOf(cover) };
    // What is stored leaves by itself.
    await (file
      ? conversation.sendAttachment(file.meta, file.bytes, options, stored)
      : conversation.sendText(REMOVED, stored, options)
    ).catch(() => {});
    // Also when a call has begun meanwhile: else they would get it twice.
    if (isStored) await rememberSentCover(identity, peer, cover.revision, isRunning);
  }
}

function markerOf({ revision, updatedAt, image }: OwnProfileCover) {
  return { revision, updatedAt, ...(image === null && { removed: true as const }) };
}

async function coverFile(image: string): Promise<{ meta: Attachment; bytes: Uint8Array }> {
  const bytes = decodeBase64(image.slice(image.indexOf(',') + 1));
  const meta = parseAttachment({
    name: 'profile-cover.jpg',
    mime: 'image/jpeg',
    kind: 'image',
    bytes: bytes.length,
    parts: partCount(bytes.length),
    digest: await digestFile(bytes),
  });
  return { meta, bytes };
}
