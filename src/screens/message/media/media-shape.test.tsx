import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { Attachment } from '@/core/formats/attachment';
import type { ChatMessage } from '@/model/messages/message-records';
import { mediaFrame, useMediaRatio } from './media-shape';

/** The first bytes of a JPEG of this size, as a little preview. */
function preview(width: number, height: number): string {
  const jpeg = [0xff, 0xd8, 0xff, 0xc0, 0, 11, 8, 0, height, 0, width, 1, 1, 0x11, 0, 0xff, 0xd9];
  return `data:image/jpeg;base64,${btoa(String.fromCharCode(...jpeg))}`;
}

const photo = (digest: string, more: Partial<Attachment> = {}): ChatMessage => ({
  id: digest,
  from: 'peer',
  text: '',
  time: 1,
  status: 'delivered',
  attachment: { name: 'a.jpg', mime: 'image/jpeg', bytes: 1, parts: 1, digest, kind: 'image', ...more },
});

test.each<[string, Partial<Attachment>, number | undefined, number, number]>([
  ['a wide photo', {}, 1.5, 248, 165],
  ['a high photo', {}, 0.5, 180, 360],
  ['a tower', {}, 0.2, 120, 360],
  ['a strip', {}, 30, 248, 64],
  ['one with words', { caption: 'Here' }, 0.5, 320, 360],
  ['one that is not known yet', {}, undefined, 248, 248],
  ['a high video with words', { kind: 'video', caption: 'Here' }, 0.5, 180, 360],
  ['a round video', { kind: 'video', roundVideo: true }, 1.5, 248, 248],
])('%s has its place', (_, more, ratio, width, height) => {
  const frame = mediaFrame(photo('0', more).attachment!, ratio);
  expect([frame.width, Math.round(frame.height)]).toEqual([width, height]);
});

test('what is loaded moves nothing that its little preview has shown rightly', () => {
  const message = photo('1', { delivery: { v: 1, preview: preview(160, 107) } });
  const { result } = renderHook(() => useMediaRatio(message));
  const before = result.current[0];
  act(() => result.current[1](1.5, true));
  expect([before, result.current[0]]).toEqual([160 / 107, 160 / 107]);
});

test('a row that is drawn again has the size that it had', () => {
  const message = photo('2', { delivery: { v: 1, preview: preview(160, 160) } });
  const first = renderHook(() => useMediaRatio(message));
  act(() => first.result.current[1](2, false));
  act(() => first.result.current[1](1.8, true));
  act(() => first.result.current[1](3, true));
  expect(first.result.current[0]).toBe(1.8);
  first.unmount();
  expect(renderHook(() => useMediaRatio(message)).result.current[0]).toBe(1.8);
});
