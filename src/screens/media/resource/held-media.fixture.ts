/*
 * Gives tests a media source whose photo requests stay open until `settle` answers them. A request
 * puts its two outcomes into `held` under the message id, and `settle` waits for that entry,
 * removes it and runs the chosen outcome inside `act`.
 */
import { act } from '@testing-library/react';
import { expect, vi } from 'vitest';
import type { ChatMessage } from '@/model/messages/message-records';
import type { ChatMediaSource } from './media-source';

export const photo = (id: string): ChatMessage => ({
  id,
  from: 'peer',
  text: '',
  time: Number(id),
  status: 'delivered',
  attachment: { name: `${id}.gif`, mime: 'image/gif', bytes: 64, parts: 1, digest: id, kind: 'image' },
});

/** A chat whose photos come, or fail, when a test says so. */
export function heldMedia() {
  const held = new Map<string, { arrive: () => void; fail: () => void }>();
  const source: ChatMediaSource = {
    attachmentData: ({ id, attachment }) =>
      new Promise((resolve, reject) => {
        // Padded to 64 bytes, the size that `photo` states.
        const bytes = new TextEncoder().encode('GIF89a\x02\x01\x03\0'.padEnd(64, '\0'));
        held.set(id, {
          arrive: () => resolve({ meta: attachment!, bytes }),
          fail: () => reject(new Error('Медиа больше недоступно.')),
        });
      }),
    voiceData: () => Promise.reject(new Error('No voice')),
  };
  const settle = async (id: string, how: 'arrive' | 'fail') => {
    await vi.waitFor(() => expect(held.has(id)).toBe(true));
    const load = held.get(id)!;
    // Removed first, so a second `settle` for this id waits for a new request.
    held.delete(id);
    await act(async () => load[how]());
  };
  return { source, settle };
}
