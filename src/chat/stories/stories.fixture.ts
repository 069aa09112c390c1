/*
 * Builds an image status for tests whose metadata is derived from the content itself, so that
 * length, part count and digest match the bytes. By default the random content is five bytes
 * longer than one file part, so it takes two parts.
 */
import { sharedTime } from '@/basics/shared-time';
import { hex } from '@/core/crypto/codecs';
import { FILE_PART_BYTES, partCount } from '@/core/formats/attachment-limits';
import { STATUS_STORY_DURATION_MS, type StatusStory } from '@/core/formats/special-content';
import { randomBytes } from '@/platform/random';
import { sha256 } from '@/platform/sha256';
import type { NewStory } from './publish';

/** A status as the composer hands it over. The small picture keeps the engine from drawing one. */
export async function newStory(
  content: Uint8Array = randomBytes(FILE_PART_BYTES + 5),
  changes: Partial<StatusStory> = {},
): Promise<NewStory> {
  // A start given in `changes` moves the end with it. An `expiresAt` among them still wins, since
  // they are spread last.
  const createdAt = changes.createdAt ?? sharedTime();
  return {
    story: {
      id: hex(randomBytes(16)),
      createdAt,
      expiresAt: createdAt + STATUS_STORY_DURATION_MS,
      preview: 'data:image/jpeg;base64,/9j/wAAICAAQABAA',
      ...changes,
    },
    meta: {
      name: 'a.jpg',
      mime: 'image/jpeg',
      kind: 'image',
      bytes: content.length,
      parts: partCount(content.length),
      digest: hex(await sha256(content)),
      caption: 'Утро',
    },
    bytes: content,
  };
}
