/*
 * Builds an open and a final card with the attachments made for them and expects both pairs to
 * parse unchanged. The failing cases then alter one side of a pair, because a card is valid only
 * together with its own attachment.
 */
import { expect, test } from 'vitest';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { mediaV2FinalAttachment, mediaV2ProvisionalAttachment, parseMediaV2History } from './streaming-video-card';

/**
 * One byte more than a part holds, so the attachment must count 2 parts.
 */
const reservedBytes = FILE_PART_BYTES + 1;
const provisional = mediaV2ProvisionalAttachment({ name: 'film.mp4', reservedBytes, caption: '  ' });
const times = { v: 2, sourceBytes: 9, durationMs: 1, segmentDurationMs: 500 };
const open = { ...times, state: 'open', reservedBytes, maxSegments: 2 };
const digest = 'a'.repeat(64);
const final = { ...times, state: 'final', actualBytes: 5, actualSegments: 2, digest };
const finished = mediaV2FinalAttachment(provisional, { actualBytes: 5, digest });

test('a card goes with the attachment that was made for it', () => {
  expect(provisional).toMatchObject({ parts: 2, digest: '0'.repeat(64) });
  expect('caption' in provisional).toBe(false);
  expect(parseMediaV2History(open, provisional)).toEqual(open);
  expect(parseMediaV2History(final, finished)).toEqual(final);
});

// An unknown state fails before the attachment is looked at. `maxSegments` 1 and 499 ms lie just
// below their minimums of 2 and 500. The last row pairs a final card of 5 bytes with the
// attachment that still has the reserved size.
test.each<[string, unknown, object]>([
  ['Повреждено состояние потокового видео.', { ...open, state: 'closed' }, provisional],
  ['Повреждена карточка потокового видео.', open, { ...provisional, digest }],
  ['Повреждена карточка потокового видео.', { ...open, extra: 1 }, provisional],
  ['Повреждена карточка потокового видео.', { ...open, maxSegments: 1 }, provisional],
  ['Повреждена карточка потокового видео.', { ...open, segmentDurationMs: 499 }, provisional],
  ['Повреждена карточка потокового видео.', final, { ...finished, delivery: undefined }],
  ['Повреждён итог потокового видео.', final, provisional],
])('%s (%#)', (failure, card, attachment) => {
  expect(() => parseMediaV2History(card, attachment)).toThrow(failure);
});
