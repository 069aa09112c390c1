import { idOf } from '@/basics/numbered-ids.fixture';
import { digestFile } from '@/core/crypto/codecs';
import { partCount } from '@/core/formats/attachment-limits';
import { attachmentPrefix } from '@/core/storage/media/attachment-store';
import { attachmentBlobs, voiceBlobs } from '@/core/storage/media/blob-store';
import { encodePlainMedia } from '@/core/storage/media/media-records';
import { voiceKey } from '@/core/storage/media/voice-store';
import type { ChatMessage } from '@/model/messages/message-records';
import type { Filling } from '../e2e/people';

const words = 'we could go to the lake on Sunday if it does not rain and take the old boat'.split(' ');
const VOICE = { mime: 'audio/mp4', duration: 60_000, bytes: 9000 } as const;

/** A chat of texts whose last message is `newest`. */
export function talk(count: number, newest: string): ChatMessage[] {
  const now = Date.now();
  return Array.from({ length: count }, (_, index) => ({
    id: idOf(index + 1),
    from: index % 3 ? 'me' : 'peer',
    text: index === count - 1 ? newest : words.slice(0, 1 + (index % words.length)).join(' '),
    time: now - (count - index) * 600_000,
    status: 'delivered',
    readAt: now,
    readReceiptSent: true,
  }));
}

/** With answers, reactions, large emoji, addresses, photos, files and voice messages among the texts. */
export async function mixed(messages: readonly ChatMessage[], photo: Buffer): Promise<ChatMessage[]> {
  const size = { bytes: photo.length, parts: partCount(photo.length), digest: await digestFile(photo) };
  return messages.map((message, index) => {
    if (index === messages.length - 1) return message;
    const { id, text } = message;
    const place = index % 20;
    if (place % 10 === 5) {
      return { ...message, text: 'Фото', attachment: { name: 'lake.jpg', mime: 'image/jpeg', kind: 'image', ...size } };
    }
    if (place === 10) {
      return { ...message, text: 'lake.bin', attachment: { name: 'lake.bin', mime: '', kind: 'file', ...size } };
    }
    if (place === 4) return { ...message, text: 'Голосовое сообщение', voice: VOICE };
    if (place % 5 === 1) return { ...message, replyTo: { id, author: 'a'.repeat(64), text } };
    if (place % 5 === 2) return { ...message, reactions: { peer: { id, emoji: '❤️', time: message.time } } };
    if (place % 10 === 3) return { ...message, text: '🎉🎉' };
    if (place % 10 === 8) return { ...message, text: `${text}: www.lake.example/boats` };
    return message;
  });
}

/** Puts the media of these messages onto the phone: `file` is what all photos and files hold. */
export function mediaOf(name: string, messages: readonly ChatMessage[], file: Buffer): Filling {
  const part = { index: 0, base64: file.toString('base64') };
  const recording = { ...VOICE, base64: Buffer.alloc(VOICE.bytes).toString('base64') };
  return async ({ at: { key: publicKey } }, people) => {
    const peer = people.find(({ at }) => at.name === name)!.at.key;
    for (const { id, from, attachment, voice } of messages) {
      if (attachment) {
        const key = `${attachmentPrefix({ publicKey }, peer, from, id)}part:0`;
        await attachmentBlobs.set(key, encodePlainMedia(part, publicKey));
      }
      if (voice) await voiceBlobs.set(voiceKey({ publicKey }, peer, from, id), encodePlainMedia(recording, publicKey));
    }
  };
}
