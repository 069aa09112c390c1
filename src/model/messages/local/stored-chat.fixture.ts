import { random } from '@/core/crypto/profile/native-profile';
import { readLocalHistory, writeLocalHistory } from '@/core/storage/history/history-envelope';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { device, peer } from '@/core/storage/media/media-device.fixture';
import type { ChatMessage } from '../message-records';
import { personalHistoryKeys } from './chat-loaders';

export function messageOf(digit: string, changes: Partial<ChatMessage> = {}): ChatMessage {
  return {
    id: digit.repeat(32),
    from: 'me',
    text: changes.attachment || changes.voice ? '' : `Сообщение ${digit}`,
    status: 'sent',
    time: Number.parseInt(digit, 16),
    ...changes,
  };
}

/** Stores the histories of the chat with `peer`: offline, direct, relay. */
export async function storeChat(...histories: (ChatMessage[] | undefined)[]): Promise<void> {
  const keys = personalHistoryKeys(device.identity.publicKey, peer);
  for (const [at, messages] of histories.entries()) {
    const key = keys[at]!;
    if (messages)
      await socialLetterStorage.change(key, () => writeLocalHistory(key, messages, device.identity, random));
  }
}

export async function storedHistories(): Promise<(ChatMessage[] | null)[]> {
  const keys = personalHistoryKeys(device.identity.publicKey, peer);
  const texts = await Promise.all(keys.map(key => socialLetterStorage.get(key)));
  return texts.map((text, at) =>
    text === null ? null : (readLocalHistory(keys[at]!, text, device.identity) as ChatMessage[]),
  );
}
