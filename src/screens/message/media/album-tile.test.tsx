/*
 * Renders single album tiles and checks what has to stay readable on so small a picture: the file
 * size above a reaction, and the progress of sending and receiving as a number. Positions come
 * from computed styles, since the test DOM lays nothing out.
 */
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { beginReelSendProgress } from '@/chat/media/transfer/send-progress';
import { beginMediaReceiveProgress } from '@/core/storage/media/receive-progress';
import type { ChatMessage } from '@/model/messages/message-records';
import { heldMedia } from '@/screens/media/resource/held-media.fixture';
import { AlbumTile } from './album-tile';

/** How far above the photo's lower edge something begins that is placed there. */
function bottomOf(inner: Element): number {
  // Climbs to the nearest part that is placed absolutely and has a `bottom`; offsets further out
  // aren't added. Without such a part the answer is 0.
  for (let part: Element | null = inner; part; part = part.parentElement) {
    const { position, bottom } = getComputedStyle(part);
    if (position === 'absolute' && bottom) return Number.parseFloat(bottom);
  }
  return 0;
}

const attachment = { name: 'a.jpg', mime: 'image/jpeg', bytes: 2048, parts: 1, digest: '1', kind: 'image' } as const;
const message: ChatMessage = { id: '1', from: 'peer', text: '', time: 1, status: 'delivered', attachment };

test('a reaction to a photo of an album leaves in sight how large that is', () => {
  const reactions = [{ emoji: '❤️', count: 1, mine: true, pending: false }] as const;
  render(<AlbumTile message={message} bindings={{ reactions }} peerKey={undefined} mediaSource={undefined} />);
  const chip = screen.getByRole('button', { name: '❤️: 1' });
  // The emoji's font size stands in for the height of the chip, so this is a low estimate of its
  // upper edge.
  const top = bottomOf(chip) + Number.parseFloat(getComputedStyle(screen.getByText('❤️')).fontSize);
  expect(bottomOf(screen.getByText(/^2/))).toBeGreaterThan(top);
});

test('how far a photo of an album has left or come stands there as a number, which has room', () => {
  const { source } = heldMedia();
  const own: ChatMessage = { ...message, from: 'me', status: 'pending' };
  const coming: ChatMessage = { ...message, id: '2', mediaDownload: 'pending' };
  beginReelSendProgress(source, own.id, 100).update(50);
  beginMediaReceiveProgress(source, coming, 4, 4);
  // Both tiles stay in the same document, so the numbers are found in the order of rendering.
  for (const photo of [own, coming]) {
    render(<AlbumTile message={photo} bindings={{}} peerKey={undefined} mediaSource={source} />);
  }
  expect(screen.getAllByText(/%/).map(({ textContent }) => textContent)).toEqual(['50%', '0%']);
});
