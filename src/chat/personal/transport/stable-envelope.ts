import type { PeerPacket, SealedBox } from '@/core/crypto/sealed-packets';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { voiceBlobs } from '@/core/storage/media/blob-store';
import { assertLegacyStaging, assertLegacyWrite } from '@/net/api/fence/legacy-write-fence';
import type { ChatCore } from '../conversation/chat-core';
import { hasRecording, isStageableText } from './packet-kinds';

/** What a message was sealed to when it was first sent, or `sealed` from now on: a repeat is the same to the last byte. */
export async function stableEnvelope(chat: ChatCore, packet: PeerPacket, sealed: SealedBox): Promise<SealedBox> {
  const assertAllowed = isStageableText(packet) ? assertLegacyStaging : assertLegacyWrite;
  await assertAllowed(chat.identity.publicKey, { kind: 'peer', peer: chat.peer });
  chat.assertOpen();
  const key = `${chat.historyKey}:outbox:${packet.id}`;
  const text = JSON.stringify(sealed);
  if (hasRecording(packet)) return JSON.parse(await voiceBlobs.getOrSet(key, text));
  let kept = text;
  await socialLetterStorage.change(key, stored => {
    chat.assertOpen();
    kept = stored ?? text;
    return kept;
  });
  return JSON.parse(kept);
}
