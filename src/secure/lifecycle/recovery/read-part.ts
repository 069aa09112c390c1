/*
 * Turns one archived part back into plain file bytes. The descriptor decides the way: parts of own
 * media are only decoded, story parts are opened with the key from the manifest, and parts of
 * personal and group messages are opened as packets or with the group payload key. Whatever is
 * opened must name the same item as the descriptor, or demandWhole stops the reading, so a part of
 * another message can't slip into a file.
 */
import { isHex, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { within } from '@/basics/within';
import { decodeBase64 } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { open, openOwnShare, type PeerPacket } from '@/core/crypto/sealed-packets';
import { decryptStoryPart, type StoryManifest } from '@/core/crypto/story-packets';
import { parseFilePart } from '@/core/formats/attachment';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { openGroupPayload } from '@/model/messages/groups/group-wire';
import type { GroupRemoteRef } from '@/model/messages/message-records';
import type { ArchivedPart } from '@/secure/protocol/journals/legacy-archive';
import type { LegacyArchiveDescriptor } from '@/secure/protocol/journals/legacy-archive-records';
import { demandWhole } from './open-kept';

/** The nonce of a part that only lies on this device: it isn't sealed once more. */
export const PLAIN_NONCE = '0'.repeat(48);

/** What the service itself has opened, by the kind of the item. */
type Opened = {
  /**
   * Set by archiveOutgoing; it is tested before source.kind, because such an item has a peer
   * source although its parts aren't sealed.
   */
  readonly localMedia?: true;
  readonly manifest?: StoryManifest;
  readonly packet?: PeerPacket;
  readonly remote?: GroupRemoteRef;
};

/** The bytes of part `index`, exactly as many as belong there. */
export function readPart(
  { source, opened, meta }: LegacyArchiveDescriptor,
  part: ArchivedPart,
  index: number,
  own: Identity,
): Uint8Array {
  demandWhole(meta !== undefined);
  const { localMedia, manifest, packet, remote } = opened as Opened;
  // The last part is shorter. For a file of FILE_PART_BYTES + 5 bytes, part 0 has FILE_PART_BYTES
  // and part 1 has 5.
  const size = within(meta.bytes - index * FILE_PART_BYTES, 0, FILE_PART_BYTES);
  if (localMedia) {
    demandWhole(part.nonce === PLAIN_NONCE);
    const bytes = decodeBase64(part.ciphertext);
    demandWhole(bytes.length === size);
    return bytes;
  }
  if (source.kind === 'story') {
    demandWhole(isHex(manifest?.key, 64));
    return decryptStoryPart(part, manifest.key, size);
  }
  let content: UnknownRecord;
  // In this format the part is opened with the payload key of the message, not with the keys of
  // sender and recipient, so the group and wire ids inside are what tie it to its message.
  if (source.kind === 'group' && remote?.format === 2) {
    const shared = openGroupPayload(part, remote.payloadKey ?? '');
    demandWhole(isRecord(shared) && shared.v === 2 && shared.groupId === source.groupId && shared.wireId === source.id);
    content = shared;
  } else {
    // Older group parts and personal parts are packets of their own, which carry the id of the
    // message they belong to.
    const sealed = openPacket(source, part, own, remote);
    demandWhole(sealed.id === source.id && sealed.type === 'file-part' && sealed.mode === 'vps-relay');
    content = sealed.data;
    if (source.kind === 'group') {
      const { messageId, revision, senderEpoch } = packet?.data ?? {};
      // The part must agree with the packet that announced the file. The recipient's epoch is
      // compared only for parts from others; for an own part it isn't compared with source.epoch.
      demandWhole(
        content.groupId === source.groupId &&
          content.messageId === messageId &&
          content.revision === revision &&
          content.senderEpoch === senderEpoch &&
          (source.sender === own.publicKey || content.recipientEpoch === source.epoch),
      );
    }
  }
  // Here size isn't used: parseFilePart gets meta and index to check the content against.
  return decodeBase64(parseFilePart(content, meta, index));
}

/**
 * Picks the key of the other side. A personal part uses the peer and a group part from someone
 * else its sender; an own group part was sealed for a recipient, so that recipient's key is needed
 * to open it again.
 */
function openPacket(
  source: Exclude<LegacyArchiveDescriptor['source'], { kind: 'story' }>,
  part: ArchivedPart,
  own: Identity,
  remote: GroupRemoteRef | undefined,
): PeerPacket {
  if (source.kind === 'peer') return open(part, own, source.peer);
  if (source.sender !== own.publicKey) return open(part, own, source.sender);
  const recipient = remote?.encryptionRecipient;
  demandWhole(isHex(recipient, 64));
  return openOwnShare(part, own, recipient);
}
